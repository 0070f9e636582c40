#include "frontend/video_settings.h"

// Settings cannot be changed while the game runs yet.

void psx_video_current(PsxHostVideoSettings* settings) {
    *settings = {};
    settings->internal_resolution = 1;
    settings->internal_scale = 1;
    settings->supersample_milli = 1000;
}
uint32_t psx_video_apply_live(const PsxHostVideoSettings*) {
    return 0;
}
void session_host_look() {}
void host_look_apply_live() {}
int host_resolution_apply_live() {
    return 0;
}
void refresh_widescreen_projection() {}
