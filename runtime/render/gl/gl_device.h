// OpenGL as the device of the shared drawing code (render/hw_device.h), and the options of the
// program that draws triangles. Private to render/gl; the thread that owns the context.
#pragma once

#include <cstdint>

#include "render/gl/gl_state.h"
#include "render/hw_device.h"

struct GlSurface;

extern const HwDevice GL_DEVICE;

// Puts a part of the picture, which may wrap, into `gl_state.scratch` as one rectangle. False: the
// card has no room for it.
bool gl_gather_rect(int x, int y, int w, int h);

// Draws it, from this pixel on, into the area of another surface.
void gl_paste_scratch(const GlSurface& to, const PixelRect& area, int x, int y, HwMaskBits mask);

// ---- The program that draws triangles ----

struct GlDrawOptions {
    GlTextureFilter filter = FILTER_NEAREST;
    bool level_of_detail = false;
    int anisotropy = 1;  // 1 to 16

    bool operator==(const GlDrawOptions&) const = default;
};

const GlDrawOptions& gl_draw_options();

// What was drawn before keeps the old ones.
void gl_set_draw_options(const GlDrawOptions& options);

// For a new context. False after a message when the driver refuses the program.
bool gl_make_draw_program();
