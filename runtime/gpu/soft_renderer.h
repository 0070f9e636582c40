// The software renderer: draws each primitive at once into the console's own VRAM, the reference
// that save states, GPUREAD and every other renderer compare with; on demand also into a surface of
// raised resolution. The hardware renderers call these operations too, to keep their 1x copy of
// VRAM in step. Runs on the thread that owns the bound VRAM. Arguments are those of the table slots
// of the same names (gpu/renderer_table.h).
#pragma once

#include <stdint.h>

#include "support/c_linkage.h"

PSX_C_BEGIN

// Binds VRAM and resets the guest's drawing state. What the player chose stays: scale and filter.
void sw_renderer_init(uint16_t* vram);
// Binds another copy of VRAM and changes nothing else.
void sw_renderer_rebind_vram(uint16_t* vram);

// 1..4. Drops the extra surfaces; falls back to 1 when memory runs out.
void sw_renderer_set_scale(int scale);
int sw_renderer_scale(void);

// While on, filter, precise vertices and perspective stay off, so that 1x VRAM is exact.
void sw_set_faithful_authority(int on);
int sw_faithful_authority(void);

void sw_set_texture_filter(int on);
int sw_texture_filter(void);
void sw_set_semi_transparency(int enabled, int mode);
void sw_set_mask_bits(int set, int check);
void sw_set_texture_window(uint32_t window);
void sw_set_color_modulation(int r, int g, int b, int raw);
void sw_set_precise_triangle(int enabled, int32_t x0, int32_t y0, int32_t x1, int32_t y1,
                             int32_t x2, int32_t y2);
void sw_set_perspective_triangle(int enabled, float q0, float q1, float q2);
uint32_t sw_perspective_triangle_count(void);  // triangles that came with valid weights

void sw_set_draw_area(int left, int top, int right, int bottom);
void sw_get_draw_area(int* left, int* top, int* right, int* bottom);
void sw_set_draw_offset(int x, int y);  // nothing: coordinates arrive with the offset added

void sw_fill_rect(int x, int y, int w, int h, uint16_t color);
void sw_copy_rect(int src_x, int src_y, int dst_x, int dst_y, int w, int h);
void sw_draw_flat_triangle(int x0, int y0, int x1, int y1, int x2, int y2, uint16_t color);
void sw_draw_gouraud_triangle(int x0, int y0, uint16_t c0, int x1, int y1, uint16_t c1, int x2,
                              int y2, uint16_t c2);
void sw_draw_textured_triangle(int x0, int y0, int u0, int v0, int x1, int y1, int u1, int v1,
                               int x2, int y2, int u2, int v2, uint16_t clut_x, uint16_t clut_y,
                               uint16_t texpage);
void sw_draw_shaded_textured_triangle(int x0, int y0, int u0, int v0, uint32_t c0, int x1, int y1,
                                      int u1, int v1, uint32_t c1, int x2, int y2, int u2, int v2,
                                      uint32_t c2, uint16_t clut_x, uint16_t clut_y,
                                      uint16_t texpage);
void sw_draw_flat_rect(int x, int y, int w, int h, uint16_t color);
void sw_draw_textured_rect(int x, int y, int w, int h, int u, int v, uint16_t clut_x,
                           uint16_t clut_y, uint16_t texpage);
void sw_draw_textured_rect_scaled(int x, int y, int w, int h, int u0, int v0, int u1, int v1,
                                  uint16_t clut_x, uint16_t clut_y, uint16_t texpage);
void sw_draw_line(int x0, int y0, int x1, int y1, uint16_t color);
void sw_draw_shaded_line(int x0, int y0, uint16_t c0, int x1, int y1, uint16_t c1);

void sw_vram_write(int x, int y, uint16_t pixel);
uint16_t sw_vram_read(int x, int y);
void sw_vram_transfer_in(int x, int y, int w, int h, const uint16_t* pixels);
void sw_vram_transfer_out(int x, int y, int w, int h, uint16_t* pixels);

void sw_render_display(uint32_t* out, int stride, int x, int y, int w, int h);
void sw_render_display_hires(uint32_t* out, int stride, int x, int y, int w, int h);

PSX_C_END
