#include "render/gl/gl_present.h"

// There is no OpenGL renderer yet.

void gl_renderer_present_vram(int, int, int, int, int, int) {}
bool gl_renderer_present_wide_fbo(int, int, int, int) {
    return false;
}
void gl_renderer_present(const uint32_t*, int, int, int, int, int, const GpuFmvRequest*) {}
void gl_renderer_present_blank() {}
int gl_renderer_present_hold_last() {
    return 0;
}
void gl_renderer_invalidate_present() {}
