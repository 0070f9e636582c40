#include "render/gl/gl_replacement_cache.h"

void gl_renderer_set_hd_texture_mode(int) {}
void gl_renderer_clear_hd_texture_cache() {}
int gl_renderer_hd_texture_cached(uint64_t, uint64_t, int*, int*) {
    return 0;
}
