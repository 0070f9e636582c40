// Fills and copies inside of VRAM, on the graphics card. Both wrap at VRAM's edges. Private to
// render/gl.
#pragma once

#include <cstdint>

void gl_fill_rect(int x, int y, int w, int h, uint16_t color);
void gl_copy_rect(int src_x, int src_y, int dst_x, int dst_y, int w, int h);

// Puts a part of the picture, which may wrap, into `gl_state.scratch` as one rectangle. False: the
// card has no room for it.
bool gl_gather_rect(int x, int y, int w, int h);
