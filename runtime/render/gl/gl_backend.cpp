#include "render/gl/gl_backend.h"

// There is no OpenGL renderer yet.

const GpuBackendOps* gl_backend_get() {
    return nullptr;
}
int gl_renderer_projective_supported() {
    return 0;
}
int gl_renderer_pgxp_render_wanted() {
    return 0;
}
void gl_renderer_draw_projected_triangle(const GlProjectedVertex[3], int, int, int, int, int, int) {
}
void gl_renderer_note_wide_triangle_recovery(int) {}
