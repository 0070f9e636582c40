// From the displayed part of VRAM to host pixels: single pixels with the chosen kind of television,
// and whole frames of 24-bit pictures (movies). 15-bit frames come from the renderer itself
// (`gr_render_display`). Presenters and screenshots call this on the emulation thread.
// Host pixels are 0xFFRRGGBB.
#pragma once

#include <stddef.h>
#include <stdint.h>

#include "gpu/gpu_ports.h"

// 0 raw, 1 crt, 2 composite, 3 trinitron; anything else counts as 0. PSX_SCREEN goes before it.
void gpu_set_screen_kind(int kind);

// How the chosen television shows each 15-bit colour, for presenters that look them up on the card.
// Null: channels are only shifted up, so that white is 0xF8F8F8. Tables stay for good, and another
// kind has another one.
const uint32_t* gpu_screen_colors(void);

// The same for pixels that a renderer has read out.
void gpu_show_on_screen(uint32_t* pixels, size_t count);

// x and y count from the picture's top-left corner.
void gpu_display_pixel_rgb_in(const uint16_t* vram, const GpuDisplayInfo* info, int x, int y,
                              uint8_t* r, uint8_t* g, uint8_t* b);
void gpu_display_pixel_rgb(const GpuDisplayInfo* info, int x, int y, uint8_t* r, uint8_t* g,
                           uint8_t* b);
uint32_t gpu_display_pixel_argb(const GpuDisplayInfo* info, int x, int y);
// A whole row of a 15-bit picture.
void gpu_display_row_argb(const GpuDisplayInfo* info, int y, uint32_t* out, int width);

// Fills a frame of `width` x `info->frame_height` pixels with a 24-bit picture and its borders.
// `crop` columns at the right are blanked when the movie does not reach them. Returns the rows of
// picture.
int gpu_depth24_stage_scanout(const GpuDisplayInfo* info, uint32_t* frame, int width, int crop);
// One row, counted from `info->display_y`.
void gpu_depth24_present_row(const GpuDisplayInfo* info, int row, uint32_t* out, int width);

// How many of `count` pixels from VRAM column `x` on a movie frame has reached.
int gpu_depth24_rgb_limit(int x, int count);
void gpu_depth24_upload_span_reset(void);

// True while a movie's picture changes size and the last whole frame should stay on screen.
int gpu_depth24_present_hold_tick(void);
void gpu_depth24_on_savestate_loaded(void);

// ---- Colours of televisions ----
//
// What a console colour looks like on one of the chosen kind, shown on today's display: a table
// from 15-bit colours to three bytes. Any thread.

enum { SCREEN_RAW = 0, SCREEN_CRT, SCREEN_COMPOSITE, SCREEN_TRINITRON };

typedef struct ColorLutParams {
    int32_t kind;     // SCREEN_...
    double strength;  // darkens crt and composite, up to 1; negative: the kind's own
    int32_t gamut;    // 1: for a display with P3 primaries; others: sRGB
} ColorLutParams;

typedef struct ColorLut ColorLut;

// "raw", "crt", "composite" or "trinitron". 0 for any other name, and `kind` stays.
int screen_kind_from_name(const char* name, int* kind);

// Null when memory runs out. Without parameters the table is that of SCREEN_RAW.
ColorLut* color_lut_create(const ColorLutParams* params);
void color_lut_destroy(ColorLut* table);
int color_lut_is_passthrough(const ColorLut* table);  // SCREEN_RAW: each channel merely widened
void color_lut_map555(const ColorLut* table, uint16_t color, uint8_t* r, uint8_t* g, uint8_t* b);
