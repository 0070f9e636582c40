#include "frontend/video_settings.h"

#include "frontend/frontend_settings.h"
#include "render/gl/gl_settings.h"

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
void psx_video_set_scanlines(bool on, float strength) {
    FrontendSettings& settings = g_frontend_settings;
    settings.scanlines = on;
    if (strength >= 0 && strength <= 1) {
        settings.scanline_strength = strength;
    }
    gl_renderer_set_scanlines(on, settings.scanline_strength);
}
bool psx_video_get_scanlines(float* strength) {
    *strength = g_frontend_settings.scanline_strength;
    return g_frontend_settings.scanlines;
}

void session_host_look() {}
void host_look_apply_live() {}
int host_resolution_apply_live() {
    return 0;
}
