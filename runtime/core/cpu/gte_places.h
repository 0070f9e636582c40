// Every place on the screen remembers which vertex was cut to it last, so that the GPU finds the
// vertex again whatever way its point has taken. Two that differ within a frame leave it unclear
// which one is meant. The GPU draws what was projected a few frames before. Private to core/cpu;
// emulation thread only.
#pragma once

#include <cstddef>
#include <cstdint>

#include "core/cpu/gte_precision.h"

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
    static constexpr size_t COUNT = size_t(2 * FARTHEST) * (2 * FARTHEST);
    static constexpr uint32_t FRAMES_KEPT = 4, LAST_GENERATION = 0x7FFF;

    bool recording = false;
    GtePlace* table = nullptr;              // pages that nobody writes to take no memory
    uint32_t generation = 2 * FRAMES_KEPT;  // a new one with every frame
    GteCorrectionStats stats = {};

    // Places near each other on the screen share a page of memory: 32 columns and 16 rows.
    GtePlace* at(int x, int y) const {
        constexpr uint32_t SIDE = 2 * FARTHEST;
        const uint32_t column = uint32_t(x + FARTHEST), row = uint32_t(y + FARTHEST);
        if (column >= SIDE || row >= SIDE) {
            return nullptr;
        }
        const uint32_t page = row / 16 * (SIDE / 32) + column / 32;
        return &table[page * 512 + row % 16 * 32 + column % 32];
    }

    // A vertex waits here until its place has come from memory.
    struct Waiting {
        GtePlace* place;
        uint16_t x, y, depth;
    };
    static constexpr uint32_t MOST_WAITING = 8;
    Waiting waiting[MOST_WAITING] = {};
    uint32_t first_waiting = 0, next_waiting = 0;  // they count on and on

    void settle();

    bool find(uint32_t point, int32_t* x_q16, int32_t* y_q16, uint16_t* depth,
              GteCorrectionStats* counts) {
        const int x = int16_t(point), y = int16_t(point >> 16);
        const GtePlace* place = recording ? at(x, y) : nullptr;
        if (!place) {
            return false;
        }
        if (first_waiting != next_waiting) {
            settle();
        }
        counts->lookups++;
        if (generation - place->generation() > FRAMES_KEPT) {
            counts->stale++;
            return false;
        }
        if (place->several()) {
            counts->conflicts++;
            return false;
        }
        counts->hits++;
        *x_q16 = GtePlace::to(place->x, x);
        *y_q16 = GtePlace::to(place->y, y);
        *depth = place->depth;
        return true;
    }
};
extern GtePlaces gte_places;
