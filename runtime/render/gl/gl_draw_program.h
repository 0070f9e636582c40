// The program that draws triangles, and the options that it is made for. Private to render/gl.
#pragma once

#include "render/gl/gl_shaders.h"

struct GlDrawOptions {
    GlTextureFilter filter = FILTER_NEAREST;
    bool level_of_detail = false;
    int anisotropy = 1;  // 1 to 16
    int dithering = 1;   // 0 off, 1 by VRAM pixels, 2 by pixels of the picture
    bool accurate_blending = true;

    bool operator==(const GlDrawOptions&) const = default;
};

const GlDrawOptions& gl_draw_options();

// What was drawn before keeps the old ones.
void gl_set_draw_options(const GlDrawOptions& options);

// For a new context. False after a message when the driver refuses the program.
bool gl_make_draw_program();

// Makes it the current program. `marked`: 0 draws unmarked pixels, 1 marked ones, 2 all.
void gl_use_draw_program(int marked);
