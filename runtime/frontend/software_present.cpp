#include "frontend/software_present.h"

// There is no software present yet.

uint32_t g_present_slow_count = 0;

SDL_Renderer* psx_sdl_create_renderer(SDL_Window*, int, unsigned) {
    return nullptr;
}
bool ensure_sdl_pixel_buf_capacity(size_t) {
    return false;
}
int ensure_sdl_present_texture(int, int) {
    return -1;
}
void software_present_with_telemetry(SDL_Renderer*) {}
