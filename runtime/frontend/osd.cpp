#include "frontend/osd.h"

#include <algorithm>

// Messages are not drawn yet.

static int volume = 100;

void host_osd_push(const char*, int) {}
int host_volume_get() {
    return volume;
}
void host_volume_set(int wanted) {
    volume = std::clamp(wanted, 0, 100);
}

static bool no_image(const uint32_t** pixels, int* width, int* height) {
    *pixels = nullptr;
    *width = *height = 0;
    return false;
}

bool host_osd_needs_present() {
    return false;
}
bool host_osd_image(const uint32_t** pixels, int* width, int* height) {
    return no_image(pixels, width, height);
}
bool host_osd_volume_image(const uint32_t** pixels, int* width, int* height) {
    return no_image(pixels, width, height);
}
void host_osd_present_done() {}
bool host_osd_draw_sdl(SDL_Renderer*) {
    return false;
}
