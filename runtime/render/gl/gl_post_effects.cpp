#include "render/gl/gl_post_effects.h"

void gl_renderer_set_bloom(float) {}
void gl_renderer_set_post_shader(const char*) {}
