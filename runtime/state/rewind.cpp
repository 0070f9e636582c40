#include "state/rewind.h"

// There is no history yet: rewind is off.

void psx_rewind_set_enabled(bool) {}
void psx_rewind_set_depth(int) {}
void psx_rewind_set_interval(int) {}
void psx_rewind_set_title_blocked(bool) {}
bool psx_rewind_configure(uint32_t, uint32_t) {
    return false;
}
void psx_rewind_shutdown() {}
int psx_rewind_discard_history() {
    return 0;
}

bool psx_rewind_enabled() {
    return false;
}
bool psx_rewind_title_blocked() {
    return false;
}
bool psx_rewind_is_open() {
    return false;
}
bool psx_rewind_needs_present() {
    return false;
}
uint32_t psx_rewind_snap_count() {
    return 0;
}

void psx_rewind_note_frame() {}
void psx_rewind_present_tick(uint64_t) {}

bool psx_rewind_toggle() {
    return false;
}
void psx_rewind_nav_held(bool, bool, bool, bool, uint64_t) {}
float psx_rewind_slide() {
    return 0;
}
bool psx_rewind_overlay_image(const uint32_t** pixels, int* width, int* height) {
    *pixels = nullptr;
    *width = *height = 0;
    return false;
}

void psx_rewind_poll(CPUState*, uint32_t) {}
