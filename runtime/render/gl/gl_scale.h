// How fine the picture can be: the console's resolution times a whole number, as far as the
// graphics card reaches. Private to render/gl.
#pragma once

#include <cstdint>

constexpr int GL_LARGEST_SCALE = 32;

struct GlScaleLimits {
    int largest_texture;  // pixels in each direction
    uint64_t budget;      // bytes
};

// The default budget when the text is no whole number of MiB.
uint64_t gl_parse_budget(const char* text);

// The largest scale up to `requested` that fits, at least 1. `reason` names what stood against
// more, "" when nothing did.
int gl_fitting_scale(int requested, const GlScaleLimits& limits, const char** reason);
