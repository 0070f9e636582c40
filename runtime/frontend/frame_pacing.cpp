#include "frontend/frame_pacing.h"

// Nothing is paced yet.

int g_present_vsync_disabled = 0;

void present_session_reset() {}
void sync_guest_cadence_to_video_standard() {}
void refresh_host_display_cadence(int, int) {}
int present_effective_swap_interval() {
    return 0;
}
void apply_present_cadence() {}
void log_present_cadence() {}
int psx_present_vsync_owns_cadence() {
    return 0;
}
int host_driver_vsync_unreliable() {
    return 0;
}
uint64_t psx_host_wait_until(uint64_t, uint64_t, uint64_t) {
    return 0;
}
