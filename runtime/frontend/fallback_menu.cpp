#include "frontend/fallback_menu.h"

// No menu opens yet.

void psx_runtime_menu_init() {}
void psx_runtime_menu_set_fallback_enabled(int) {}
bool psx_host_menu_overlay_image(const uint32_t** pixels, int* width, int* height) {
    *pixels = nullptr;
    *width = *height = 0;
    return false;
}
