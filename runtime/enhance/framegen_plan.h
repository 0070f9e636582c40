// How many pictures fit between two frames of the game, when each is due, and whether there is time
// for them at all. Pure arithmetic: times are seconds, unless a name says ns. The render thread
// asks, but for the pacer, which belongs to the emulation thread.
#pragma once

#include <cstdint>

// Refreshes of the display that one frame of the game spans; 0 when a rate is unknown.
int fg_slots(double interval, double refresh_hz);
double fg_plan_hz(double interval, double refresh_hz);  // the rate of these slots

// How many pictures to make. `generated_cost` 0 is not known yet: then one is tried.
int fg_plan(int ceiling, double interval, double plan_hz, double real_cost, double generated_cost,
            double share);

double fg_step_s(int pictures, double interval, double rate);  // from one picture to the next
uint64_t fg_next_due(uint64_t due_ns, uint64_t now_ns, uint64_t step_ns);

// Where between two frames the picture lies that is shown now; 0: too close to the newer one.
double fg_clock_phase(uint64_t elapsed_ns, uint64_t step_ns, uint64_t interval_ns);

// After a failure nothing is made for a while, longer when it fails again soon afterwards.
struct FgBreaker {
    double initial_backoff, max_backoff, window;
    double open_until = -1e30, last_until = -1e30;
    double backoff = 0;
    uint32_t trips = 0;
    const char* last_reason = "";
};
void fg_breaker_trip(FgBreaker& breaker, const char* reason, double now);
bool fg_breaker_open(const FgBreaker& breaker, double now);  // pictures may be made

// Most pictures between two frames: fewer after a failure, and one more after each quiet period.
struct FgCeiling {
    int maximum = 15;
    double rise_period = 2;
    int current = maximum;
    double last_step = -1e30;
};
void fg_ceiling_trip(FgCeiling& ceiling, int pictures, double now);
int fg_ceiling_get(FgCeiling& ceiling, double now);

// What a generated picture costs. When it seems to be too much for long, one is tried again.
struct FgCostEstimator {
    double initial_probe_interval = 2, max_probe_interval = 16;
    double probe_interval = initial_probe_interval;
    double estimate = 0;  // 0: not known
    uint32_t samples = 0, cold_samples = 0, probes = 0;
    int cold_remaining = 0;  // of the next samples, which say nothing
    bool probing = false;
    bool clamp_outliers = false;
    double over_since = -1, probe_start = 0;
};
void fg_cost_cold(FgCostEstimator& cost, int samples);
void fg_cost_add(FgCostEstimator& cost, double sample, double budget);
double fg_cost_estimate(FgCostEstimator& cost, double now, double budget);

// Notices frames of the game that come late.
struct FgPacer {
    double next_due = 0;
    bool started = false;
};
bool fg_pace_note(FgPacer& pacer, double now, double period, double slack);
