#include "state/snapshot_ring.h"

#include <algorithm>
#include <utility>

namespace {

constexpr size_t DEFAULT_DEPTH = 40;
constexpr size_t GREATEST_DEPTH = 512;

}  // namespace

SnapshotRing::SnapshotRing(size_t depth)
    : slots_(depth == 0 ? DEFAULT_DEPTH : std::min(depth, GREATEST_DEPTH)) {}

bool SnapshotRing::capture(uint32_t tick, const std::function<bool(Block& block)>& write) {
    if (!write(spare_) || spare_.empty()) {
        return false;
    }
    Slot& slot = place_for(tick);
    std::swap(slot.state, spare_);
    slot.used = true;
    slot.tick = tick;
    return true;
}

// The state of the same tick, an unused place, or the oldest state.
SnapshotRing::Slot& SnapshotRing::place_for(uint32_t tick) {
    const auto rank = [tick](const Slot& slot) -> uint64_t {
        return slot.used && slot.tick == tick ? 0 : !slot.used ? 1 : uint64_t(slot.tick) + 2;
    };
    return *std::min_element(slots_.begin(), slots_.end(),
                             [rank](const Slot& a, const Slot& b) { return rank(a) < rank(b); });
}

const SnapshotRing::Block* SnapshotRing::find(uint32_t tick) const {
    for (const Slot& slot : slots_) {
        if (slot.used && slot.tick == tick) {
            return &slot.state;
        }
    }
    return nullptr;
}

bool SnapshotRing::drop(uint32_t tick) {
    for (Slot& slot : slots_) {
        if (slot.used && slot.tick == tick) {
            slot = {};
            return true;
        }
    }
    return false;
}

size_t SnapshotRing::drop_after(uint32_t tick) {
    size_t dropped = 0;
    for (Slot& slot : slots_) {
        if (slot.used && slot.tick > tick) {
            slot = {};
            dropped++;
        }
    }
    return dropped;
}

void SnapshotRing::clear() {
    *this = SnapshotRing(depth());
}

size_t SnapshotRing::count() const {
    return size_t(
        std::count_if(slots_.begin(), slots_.end(), [](const Slot& slot) { return slot.used; }));
}

uint32_t SnapshotRing::oldest_tick() const {
    uint32_t oldest = count() ? UINT32_MAX : 0;
    for (const Slot& slot : slots_) {
        oldest = slot.used ? std::min(oldest, slot.tick) : oldest;
    }
    return oldest;
}

uint32_t SnapshotRing::newest_tick() const {
    uint32_t newest = 0;
    for (const Slot& slot : slots_) {
        newest = slot.used ? std::max(newest, slot.tick) : newest;
    }
    return newest;
}
