// A fixed number of machine states, each known by its tick. A new one is written into a spare
// block, which then trades places with the state that it replaces: once the ring is full, nothing
// is allocated any more. One thread at a time.
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <vector>

class SnapshotRing {
  public:
    using Block = std::vector<uint8_t>;

    explicit SnapshotRing(size_t depth);  // 0: 40 states; 512 at most

    // `write` gets a block that may hold an old state; false, or an empty block, when there is
    // nothing to keep: the ring is then as before. A full ring gives up its oldest state.
    bool capture(uint32_t tick, const std::function<bool(Block& block)>& write);

    // Null when there is no state of this tick. The ring keeps it.
    const Block* find(uint32_t tick) const;

    bool drop(uint32_t tick);
    size_t drop_after(uint32_t tick);  // returns how many
    void clear();

    size_t depth() const { return slots_.size(); }
    size_t count() const;
    uint32_t oldest_tick() const;  // 0 when the ring is empty
    uint32_t newest_tick() const;

  private:
    struct Slot {
        bool used = false;
        uint32_t tick = 0;
        Block state;
    };

    Slot& place_for(uint32_t tick);

    std::vector<Slot> slots_;
    Block spare_;
};
