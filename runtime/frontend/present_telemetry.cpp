#include "frontend/present_telemetry.h"

// Nothing is recorded yet, and nobody asks for screenshots.

void psx_video_telemetry_present(int) {}
void psx_video_telemetry_compose(uint32_t, uint32_t, uint32_t, uint32_t, uint32_t, uint32_t,
                                 uint32_t, uint32_t) {}
bool present_shot_take(char*, size_t) {
    return false;
}
void present_shot_done(bool) {}
int stack_profile_json(char*, size_t) {
    return 0;
}
