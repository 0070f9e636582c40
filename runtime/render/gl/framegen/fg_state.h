// What the parts of frame generation know together. Private to render/gl/framegen. The render
// thread's, and the emulation thread's while it has borrowed the context; others may only read what
// is atomic.
#pragma once

#include <atomic>
#include <cstdint>

#include "enhance/framegen_camera.h"
#include "enhance/framegen_plan.h"

// Reasons why nothing was planned for a frame.
enum FgRefusal { FG_BREAKER, FG_BEHIND, FG_HELD, FG_BUDGET, FG_REFUSALS };

struct FgCounts {
    uint64_t flips, repeats;  // frames of the game, and presents that show one again
    uint64_t flushed, not_planned, not_planned_by[FG_REFUSALS];
    uint64_t ended_ahead, ended_stalled, ended_by_phase;  // plans that were cut short
    uint64_t ignored_late, ignored_stalls;
    uint64_t unplaced;  // pictures left out because too much of them had no known place
    uint64_t rejected;  // frames whose motion nobody could explain
    uint64_t warped, not_warped, warped_older;
    uint32_t trips_late, trips_stalled, trips_behind;
    uint32_t sources;                // triangles whose place in space was known
    uint64_t cost_samples, cost_ns;  // of pictures
};

struct FgStatus {
    FgCounts counts;
    int last_planned, slots;
    uint64_t swaps;
    const char *last_hold, *rejected_because;
    char no_plan_because[96];
    double generated_cpu_ms, generated_gpu_ms, match_ms;
    double warp_scale, warp_raster_ms, warp_ms;
    uint32_t warp_vertices;
    FgCameraFit fit;
};

struct FgState {
    bool enabled = false, forced = false, reprojects = false;

    FgBreaker breaker;
    bool breaker_reprojects = false;  // what it is set up for
    FgCeiling ceiling;
    FgCostEstimator cost;
    double budget = 0;  // for generated pictures, in seconds a frame
    FgStatus status = {};

    std::atomic<double> refresh_hz = 0, guest_hz = 59.94;
    std::atomic<int> vblanks_per_frame = 1;
    std::atomic<double> generated_cost = 0, swap_cost = 0;  // seconds; 0: not known
    std::atomic<uint64_t> held_until_ns = 0;
    std::atomic<const char*> hold_reason = nullptr;  // not seen yet
    std::atomic<uint64_t> generated = 0, real = 0;   // pictures and frames that were shown
    std::atomic<bool> guest_late = false;
};
extern FgState fg;

inline double fg_seconds(uint64_t ns) {
    return double(ns) * 1e-9;
}

// Something went wrong: nothing is generated for a while. `reason` is a literal.
void fg_trip(const char* reason);
void fg_set_up_breaker();

// Lets the other threads see how it stands now.
void fg_publish_status();
