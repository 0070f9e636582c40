// The software renderer's pictures wider than the console's: a canvas for each display buffer, with
// columns on both sides that VRAM does not have. What reaches beyond the screen is drawn there,
// too. The operations are those of the table slots of the same names (gpu/renderer_table.h).
// Emulation thread only.
#pragma once

#include <cstdint>

void sw_wide_configure(int width, int margin);
void sw_wide_set_view(int enabled, int shift, int clip_left, int clip_right);
void sw_wide_set_target(int key);
void sw_wide_disable_target();
void sw_wide_clear(int key, int y, int h, uint16_t color);
void sw_wide_clear_margins(int key, int y, int h, uint16_t color, int sides);
int sw_render_wide_display(uint32_t* out, int stride, int key, int y, int h);
int sw_wide_dump_full(uint32_t* out, int capacity, int* width, int* height, int key);
void sw_wide_feedback_rect(int from_key, int from_x, int from_y, int to_x, int to_y, int w, int h,
                           int red, int green, int blue, int raw, int mode);

// A textured rectangle into the canvas alone, below `top` and above the 240th row from there.
struct DrawCommand;
void sw_wide_emit_tile(const DrawCommand& tile, int top);

void sw_wide_follow_draw_area();
void sw_wide_forget();  // gives the canvases back
