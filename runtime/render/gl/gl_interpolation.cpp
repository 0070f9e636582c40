#include "render/gl/gl_interpolation.h"

// Nothing is shown between guest frames yet.

void gl_renderer_set_interpolation(int, int, double, double, double) {}
void gl_renderer_set_interpolation_blend(int) {}
void gl_renderer_set_interpolation_source(int) {}
void gl_renderer_set_interpolation_suspended(int) {}
int gl_renderer_interpolation_owns_cadence() {
    return 0;
}
