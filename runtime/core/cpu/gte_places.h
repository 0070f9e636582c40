// Every place on the screen remembers which vertex was cut to it last, so that the GPU finds the
// vertex again whatever way its point has taken. Two that differ within a frame leave it unclear
// which one is meant. The GPU draws what was projected a few frames before. Private to core/cpu;
// emulation thread only.
#pragma once

#include <bit>
#include <cstddef>
#include <cstdint>
#include <cstdlib>

#include "core/cpu/gte_precision.h"
#include "core/time/frame_count.h"

struct GtePlace {
    // Exact coordinates may lie some pixels beside the point: they count from there, in 1/4096.
    static constexpr int BESIDE = 4, UNIT_SHIFT = 4;

    uint16_t x, y;
    uint16_t depth;  // 0: not known
    uint16_t stamp;  // twice the generation; odd: several were here

    uint32_t generation() const { return stamp >> 1; }
    bool several() const { return stamp & 1; }

    static uint32_t from(int32_t exact_q16, int whole) {
        return uint32_t(exact_q16 - (whole - BESIDE) * 65536) >> UNIT_SHIFT;
    }
    static int32_t to(uint16_t kept, int whole) {
        return (whole - BESIDE) * 65536 + (kept << UNIT_SHIFT);
    }
};

struct GtePlaces {
    static constexpr int FARTHEST = 1024;
    static constexpr uint32_t SIDE = 2 * FARTHEST;
    static constexpr size_t COUNT = size_t(SIDE) * SIDE;
    static constexpr uint32_t FRAMES_KEPT = 4, LAST_GENERATION = 0x7FFF;

    bool recording = false;
    GtePlace* table = nullptr;              // in large pages, while there are any
    uint32_t generation = 2 * FRAMES_KEPT;  // a new one with every frame
    uint64_t frame = 0;                     // the newest one with a vertex
    GteCorrectionStats stats = {};

    // Vertices wait here until their places have come from memory.
    struct Waiting {
        uint32_t place;
        GtePlace vertex;
    };
    static constexpr uint32_t MOST_WAITING = 32;
    Waiting waiting[MOST_WAITING] = {};
    uint32_t waiting_count = 0;

    void settle();
    void begin_generation(uint32_t steps);

    // A vertex was cut to the point.
    void record(uint32_t point, int32_t x_q16, int32_t y_q16, uint32_t depth) {
        const uint32_t across = GtePlace::from(x_q16, int16_t(point));
        const uint32_t down = GtePlace::from(y_q16, int16_t(point >> 16));
        if ((across | down) <= 0xFFFF) {
            record_beside(point, across, down, depth);
        }
    }

    // The same for one that lies within the point's own pixel.
    [[gnu::always_inline]] void record_within(uint32_t point, int32_t x_q16, int32_t y_q16,
                                              uint32_t depth) {
        record_beside(point, GtePlace::from(x_q16 & 0xFFFF, 0), GtePlace::from(y_q16 & 0xFFFF, 0),
                      depth);
    }

    [[gnu::always_inline]] void record_beside(uint32_t point, uint32_t across, uint32_t down,
                                              uint32_t depth) {
        constexpr int LAST = FARTHEST - 2;  // farther ones end at the point behind it
        const int x = int16_t(point), y = int32_t(point) >> 16;
        if (!recording || uint32_t(x + LAST) > 2 * LAST || uint32_t(y + LAST) > 2 * LAST) {
            return;
        }
        if (frame != s_frame_count) [[unlikely]] {
            frame = s_frame_count;
            begin_generation(1);
        }
        const uint32_t place = uint32_t(y + FARTHEST) * SIDE + uint32_t(x + FARTHEST);
        __builtin_prefetch(&table[place], 1);
        if (waiting_count == MOST_WAITING) {
            settle();
        }
        waiting[waiting_count++] = {
            place, {uint16_t(across), uint16_t(down), uint16_t(depth), uint16_t(generation << 1)}};
    }

    // The same as find() for the usual vertex, which is clear, no farther away than the console can
    // count, and at most `farthest` (16.16) beside its point: `right` and `down` say how far. After
    // settle(); counts nothing.
    [[gnu::always_inline]] bool find_near(uint32_t point, uint32_t farthest, int32_t* right,
                                          int32_t* down, int32_t* depth) const {
        const int x = int16_t(point), y = int32_t(point) >> 16;
        const uint32_t column = uint32_t(x + FARTHEST), row = uint32_t(y + FARTHEST);
        if ((column | row) >= SIDE) {
            return false;
        }
        const GtePlace place = table[row * SIDE + column];
        *right = GtePlace::to(place.x, 0);
        *down = GtePlace::to(place.y, 0);
        *depth = place.depth;
        // Odd stamps end up beyond all ages.
        return std::rotr(2 * generation - place.stamp, 1) <= FRAMES_KEPT &&
               uint32_t(*right) + farthest <= 2 * farthest &&
               uint32_t(*down) + farthest <= 2 * farthest && *depth != 0xFFFF;
    }

    bool find(uint32_t point, int32_t* x_q16, int32_t* y_q16, uint16_t* depth,
              GteCorrectionStats* counts) {
        const int x = int16_t(point), y = int16_t(point >> 16);
        const uint32_t column = uint32_t(x + FARTHEST), row = uint32_t(y + FARTHEST);
        if (!recording || column >= SIDE || row >= SIDE) {
            return false;
        }
        if (waiting_count) {
            settle();
        }
        const GtePlace place = table[row * SIDE + column];
        counts->lookups++;
        if (generation - place.generation() > FRAMES_KEPT) {
            counts->stale++;
            return false;
        }
        if (place.several()) {
            counts->conflicts++;
            return false;
        }
        counts->hits++;
        *x_q16 = GtePlace::to(place.x, x);
        *y_q16 = GtePlace::to(place.y, y);
        *depth = place.depth;
        return true;
    }
};
extern GtePlaces gte_places;
