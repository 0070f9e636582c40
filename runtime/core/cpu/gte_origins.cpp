#include "core/cpu/gte_origins.h"

#include <sys/mman.h>

#include <algorithm>
#include <cstdlib>

#include "core/cpu/gte_precision.h"
#include "core/cpu/gte_projection.h"
#include "core/cpu/gte_watch.h"
#include "core/time/frame_count.h"
#include "core/time/frozen_time.h"

int g_gte_fg_source;

namespace {

constexpr uint32_t PROJECT_1 = 0x01, PROJECT_3 = 0x30;
constexpr uint32_t FRAMES_KEPT = 4;
constexpr int FARTHEST = 1024, SIDE = 2 * FARTHEST;

// A place on the screen. Corners that meet there count as one vertex, that with the lowest number,
// so that it is the same one in every frame.
struct Place {
    uint32_t first, second;  // ids; 0: nobody
    uint32_t frame : 31;
    uint32_t crowded : 1;
};

struct Records {
    static constexpr uint32_t COUNT = 1 << 17;

    GteOrigin ring[COUNT];
    Place places[SIDE * SIDE];  // pages that nobody writes to take no memory
};

struct {
    Records* records = nullptr;
    uint32_t last_id = 0;
} origins;

uint32_t this_frame() {
    return uint32_t(s_frame_count + 1) & 0x7FFFFFFF;
}

GteOrigin& record_of(uint32_t id) {
    return origins.records->ring[id % Records::COUNT];
}

Place* place_of(uint32_t point) {
    const int x = int16_t(point), y = int16_t(point >> 16);
    const bool inside = x >= -FARTHEST && x < FARTHEST && y >= -FARTHEST && y < FARTHEST;
    return inside ? &origins.records->places[(y + FARTHEST) * SIDE + x + FARTHEST] : nullptr;
}

uint32_t number_of(uint32_t site, uint32_t xy, uint32_t z) {
    uint64_t hash = (uint64_t(site) << 32 | xy) * 0x9E3779B97F4A7C15;
    hash = (hash ^ hash >> 29 ^ z) * 0xBF58476D1CE4E5B9;
    return std::max(uint32_t(hash >> 32), 1u);
}

// False when the place belongs to another vertex.
bool meet(uint32_t& known, const GteOrigin& fresh) {
    constexpr int NEAR = 2;
    const GteOrigin& old = record_of(known);
    if (old.id != known || std::abs(old.x - fresh.x) > NEAR || std::abs(old.y - fresh.y) > NEAR ||
        std::abs(old.z - fresh.z) > NEAR) {
        return false;
    }
    known = fresh.vertex < old.vertex ? fresh.id : known;
    return true;
}

void note(uint32_t point, const GteOrigin& fresh) {
    Place* place = place_of(point);
    if (!place) {
        return;
    }
    if (place->frame != this_frame()) {
        *place = {fresh.id, 0, this_frame(), 0};
    } else if (!meet(place->first, fresh)) {
        if (!place->second) {
            place->second = fresh.id;
        } else if (!meet(place->second, fresh)) {
            place->crowded = 1;
        }
    }
}

}  // namespace

int gte_fg_source_set(int on) {
    if ((on != 0) == (origins.records != nullptr)) {
        return on != 0;
    }
    if (on) {
        void* pages = mmap(nullptr, sizeof(Records), PROT_READ | PROT_WRITE,
                           MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
        origins.records = pages == MAP_FAILED ? nullptr : static_cast<Records*>(pages);
    } else {
        munmap(origins.records, sizeof(Records));
        origins.records = nullptr;
    }
    g_gte_fg_source = origins.records != nullptr;
    gte_watch(GTE_WATCH_CAPTURE, g_gte_fg_source);
    return g_gte_fg_source;
}

void gte_record_origins(const CPUState* cpu, uint32_t command) {
    const uint32_t code = command & 0x3F;
    if ((code != PROJECT_1 && code != PROJECT_3) || g_gte_replaying || g_psx_render_pass_active) {
        return;
    }
    constexpr int SXY0 = 12, SXY2 = 14, TRX = 5, OFX = 24, OFY = 25, H = 26;
    const uint32_t* data = cpu->gte_data;
    const uint32_t* control = cpu->gte_ctrl;
    const auto half = [control](int n) {  // of the rotation matrix, row by row
        return int64_t(int16_t(control[n / 2] >> (n % 2 * 16)));
    };
    const int64_t turn[9] = {half(0), half(1), half(2), half(3), half(4),
                             half(5), half(6), half(7), half(8)};
    const uint32_t site = cpu->gpr[GPR_RA] & 0x1FFFFFFF;
    const uint32_t distance = gte_projection_distance(control[H] & 0xFFFF);
    const int count = code == PROJECT_3 ? 3 : 1;
    for (int i = 0; i < count; ++i) {
        const uint32_t xy = data[2 * i], z = data[2 * i + 1] & 0xFFFF;
        const int64_t v[3] = {int16_t(xy), int16_t(xy >> 16), int16_t(z)};
        const auto seen = [&](int row) {
            return int32_t((int64_t(int32_t(control[TRX + row])) * 4096 + turn[3 * row] * v[0] +
                            turn[3 * row + 1] * v[1] + turn[3 * row + 2] * v[2]) >>
                           12);
        };
        const uint32_t id = std::max(origins.last_id + 1, 1u);
        origins.last_id = id;
        GteOrigin& record = record_of(id);
        record = {.id = id,
                  .vertex = number_of(site, xy, z),
                  .site = site,
                  .x = seen(0),
                  .y = seen(1),
                  .z = seen(2),
                  .thing_x = int32_t(control[TRX]),
                  .thing_y = int32_t(control[TRX + 1]),
                  .thing_z = int32_t(control[TRX + 2]),
                  .distance = distance,
                  .center_x = int32_t(control[OFX]),
                  .center_y = int32_t(control[OFY])};
        note(data[count == 3 ? SXY0 + i : SXY2], record);
    }
}

int gte_fg_source_lookup(uint32_t point, uint32_t ids[2]) {
    const Place* place = origins.records ? place_of(point) : nullptr;
    if (!place || !place->first || place->crowded ||
        ((this_frame() - place->frame) & 0x7FFFFFFF) > FRAMES_KEPT) {
        return 0;
    }
    ids[0] = place->first;
    ids[1] = place->second;
    return place->second ? 2 : 1;
}

bool gte_fg_source_read(uint32_t id, GteOrigin* origin) {
    if (!origins.records || !id) {
        return false;
    }
    *origin = record_of(id);
    return origin->id == id;
}
