#include "frontend/interpolation_schedule.h"

// No picture is ever due in between yet.

void frame_interpolation_schedule_reset(FrameInterpolationSchedule* schedule) {
    *schedule = {};
}
int frame_interpolation_schedule_begin_phase(FrameInterpolationSchedule* schedule, uint64_t,
                                             uint64_t, double, double, double, double) {
    *schedule = {};
    return 0;
}
int frame_interpolation_schedule_next(FrameInterpolationSchedule*, uint64_t, uint64_t*, float*) {
    return 0;
}
int frame_interpolation_schedule_due(FrameInterpolationSchedule*, uint64_t, uint64_t*, uint64_t) {
    return 0;
}
void frame_interpolation_schedule_consume(FrameInterpolationSchedule*) {}
uint64_t frame_interpolation_schedule_end(const FrameInterpolationSchedule*) {
    return 0;
}

void frame_flip_tracker_reset(FrameFlipTracker* tracker) {
    *tracker = {0, 1, 0};
}
uint32_t frame_flip_tracker_vblank(FrameFlipTracker*, int, double* phase, double* next_phase) {
    *phase = 0;
    *next_phase = 1;
    return 0;
}
