#include "netplay/presentation.h"

void psx_frontend_netplay_force_sw_gpu() {}
int netplay_gl_dual_quality() {
    return 0;
}
void netplay_hold_last_present_tick() {}
int netplay_replay_catchup_should_live_present(uint32_t) {
    return 0;
}
int netplay_local_viewport_slot() {
    return -1;
}
void netplay_note_present() {}
int crop_present_to_netplay_local_viewport(uint32_t*, int*, int) {
    return 0;
}
