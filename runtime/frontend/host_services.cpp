#include "frontend/host_services.h"

// No service is built yet: pauses are refused, and nothing is called back.

void mod_register_frame_hook(void (*)()) {}

int psx_host_pause_push(const char*) {
    return 0;
}
void psx_host_pause_pop() {}
int psx_host_pause_depth() {
    return 0;
}
void psx_host_pause_set_refuse_probe(int (*)(const char*)) {}

void psx_host_overlay_set_draw_cb(PsxHostDraw, void*) {}
void psx_host_set_hud_draw_cb(PsxHostDraw, void*) {}
void psx_host_hud_draw(int, int) {}
void psx_host_overlay_draw(int, int) {}
int psx_host_overlay_has_draw() {
    return 0;
}

void psx_host_set_input_sink(int (*)(const void*, void*), void*) {}
int psx_host_input_sink_dispatch(const void*) {
    return 0;
}
void psx_host_set_ui_capture(int) {}
int psx_host_ui_capture_active() {
    return 0;
}
