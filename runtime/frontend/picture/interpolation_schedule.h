// When the pictures between two guest frames are due, and how far each stands between them. Each
// presenter owns its schedule and keeps it on its own thread. Times are ticks of the performance
// counter.
#pragma once

#include <cstdint>

struct FrameInterpolationSchedule {
    double phase_end;  // when the next guest frame is expected
    double next_present;
    double phase_start;
    double begun_phase_end;
    double present_step;
    double blend_low, blend_high;  // weight at the start and at the end of the phase
};

// Tells how many VBlanks the game takes for one picture.
struct FrameFlipTracker {
    uint32_t vblanks_since_flip;
    uint32_t cadence;  // 1 to 4
    uint32_t flips;
};

void frame_interpolation_schedule_reset(FrameInterpolationSchedule* schedule);

// Begins the phase of one guest frame. Rates in frames a second. 0, and a cleared schedule, for
// rates that make no sense.
int frame_interpolation_schedule_begin_phase(FrameInterpolationSchedule* schedule, uint64_t now,
                                             uint64_t frequency, double source_rate,
                                             double present_rate, double blend_low,
                                             double blend_high);

// The same for a guest frame whose picture changes once.
int frame_interpolation_schedule_begin(FrameInterpolationSchedule* schedule, uint64_t now,
                                       uint64_t frequency, double source_rate, double present_rate);

// Takes the next present of the phase: its time and its weight, 0 to 1. 0 when none is left.
int frame_interpolation_schedule_next(FrameInterpolationSchedule* schedule, uint64_t now,
                                      uint64_t* time, float* weight);

// Whether a present is due by now and not after `limit`. It stays due until consumed.
int frame_interpolation_schedule_due(FrameInterpolationSchedule* schedule, uint64_t now,
                                     uint64_t* time, uint64_t limit);
void frame_interpolation_schedule_consume(FrameInterpolationSchedule* schedule);
uint64_t frame_interpolation_schedule_end(const FrameInterpolationSchedule* schedule);

void frame_flip_tracker_reset(FrameFlipTracker* tracker);

// Whether the game shows another picture than at the last VBlank: something in it has changed, or
// it shows another part of VRAM, from (x, y).
bool frame_flip_is_new_frame(bool forced, bool first, bool changed, int x, int y, int last_x,
                             int last_y);

// Counts one VBlank. Gives the share of the picture's time that has passed, before it and after it.
uint32_t frame_flip_tracker_vblank(FrameFlipTracker* tracker, int flipped, double* phase,
                                   double* next_phase);
