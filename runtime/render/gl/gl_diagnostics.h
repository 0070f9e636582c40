// What the debug server and tests can ask the OpenGL renderer. Emulation thread only.
#pragma once

#include <cstdint>

#include "support/c_linkage.h"

struct GlVramBox {
    int32_t left, top, right, bottom;  // inclusive
};

PSX_C_BEGIN

// Pixels of VRAM as the graphics card has them, row by row. 0 without OpenGL, and for a rectangle
// that is empty or leaves VRAM.
int gl_renderer_fbo_peek(int x, int y, int width, int height, uint16_t* pixels);

// Compares the card's VRAM with the copy in RAM. Of the differing pixels every 977th is kept, 8 at
// most: its place, and the two pixels, the card's first. Returns their number + 1; 0 without
// OpenGL.
int gl_renderer_vram_diff(int* count, GlVramBox* box, int32_t places[8][2], uint16_t values[8][2]);

// Since the start: triangles, batches and draw calls.
void gl_renderer_draw_counts(uint64_t* triangles, uint64_t* batches, uint64_t* draw_calls);

PSX_C_END
