#include "frontend/window.h"

// The window stays as SDL makes it.

void configure_core_gl_context_attributes() {}
void clamp_window_aspect(int* width, int* height, int aspect_width, int aspect_height) {
    if (*width <= 0) {
        *width = 640;
    }
    *height = *width * aspect_height / aspect_width;
}
int psx_window_fullscreen_set(SDL_Window*, int mode) {
    return mode == WINDOWED ? 0 : -1;
}
const char* psx_window_icon_path(const char*) {
    return "";
}
void psx_apply_window_icon(SDL_Window*, const char*) {}
