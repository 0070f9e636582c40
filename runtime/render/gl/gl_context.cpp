#include "render/gl/gl_context.h"

// There is no OpenGL renderer yet.

int gl_renderer_init_context(SDL_Window*) {
    return 0;
}
void gl_renderer_shutdown() {}
int gl_renderer_set_swap_interval(int) {
    return -1;
}
int gl_renderer_set_bezel(const unsigned char*, int, int) {
    return 0;
}
