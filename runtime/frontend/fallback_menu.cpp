#include "frontend/fallback_menu.h"

#include "frontend/savestate_menu.h"

// No menu opens yet.

void psx_runtime_menu_init() {}
void psx_runtime_menu_set_fallback_enabled(int) {}
int psx_runtime_menu_open() {
    return 0;
}
int psx_runtime_menu_is_open() {
    return 0;
}
void run_fallback_menu() {}

bool psx_host_menu_overlay_image(const uint32_t** pixels, int* width, int* height) {
    return psx_savestate_menu_overlay_image(pixels, width, height);
}
