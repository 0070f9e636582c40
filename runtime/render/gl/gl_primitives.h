// The console's primitives as triangles for the graphics card, and the drawing state that they are
// drawn with. Arguments are those of the table slots (gpu/renderer_table.h). Private to render/gl.
#pragma once

#include <cstdint>

#include "gpu/pixel_rect.h"
#include "gpu/vram_tiles.h"

struct GlDrawState {
    PixelRect area = WHOLE_VRAM;
    bool blend = false;
    int blend_mode = 0;
    bool mask_set = false, mask_check = false;
    bool dither = false;
    uint32_t texture_window = 0;
    uint8_t modulation[3] = {128, 128, 128};
    bool raw_texture = false;

    // For the next triangle only.
    bool precise = false, perspective = false;
    float precise_x[3] = {}, precise_y[3] = {};
    float weights[3] = {};
};

extern GlDrawState gl_draw;

void gl_flat_triangle(int x0, int y0, int x1, int y1, int x2, int y2, uint16_t color);
void gl_gouraud_triangle(int x0, int y0, uint16_t c0, int x1, int y1, uint16_t c1, int x2, int y2,
                         uint16_t c2);
void gl_textured_triangle(int x0, int y0, int u0, int v0, int x1, int y1, int u1, int v1, int x2,
                          int y2, int u2, int v2, uint16_t clut_x, uint16_t clut_y,
                          uint16_t texpage);
void gl_shaded_textured_triangle(int x0, int y0, int u0, int v0, uint32_t c0, int x1, int y1,
                                 int u1, int v1, uint32_t c1, int x2, int y2, int u2, int v2,
                                 uint32_t c2, uint16_t clut_x, uint16_t clut_y, uint16_t texpage);
void gl_flat_rect(int x, int y, int w, int h, uint16_t color);
void gl_textured_rect(int x, int y, int w, int h, int u, int v, uint16_t clut_x, uint16_t clut_y,
                      uint16_t texpage);
void gl_textured_rect_scaled(int x, int y, int w, int h, int u0, int v0, int u1, int v1,
                             uint16_t clut_x, uint16_t clut_y, uint16_t texpage);
void gl_line(int x0, int y0, int x1, int y1, uint16_t color);
void gl_shaded_line(int x0, int y0, uint16_t c0, int x1, int y1, uint16_t c1);
