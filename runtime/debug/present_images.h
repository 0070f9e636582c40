// Small pictures of the last 600 frames that were shown: 120 rows, up to 720 columns, 65536
// colours. Memory (about 100 MB) is taken with the first picture. Emulation thread only.
#pragma once

#include <cstdint>

#include "gpu/gpu_ports.h"

enum { PRESENT_IMAGE_ROWS = 120, PRESENT_IMAGE_MAX_COLUMNS = 720, PRESENT_IMAGES_KEPT = 600 };

// Columns of the small picture of one of this size; 0 when there is none.
int present_image_ring_thumb_w(int width, int height);

// 0 while frozen, without memory, or when PSX_PRESENT_IMAGE_RING switches the ring off.
int present_image_ring_accepting(void);

// A picture that is small already, as red, green, blue and a spare byte; `row_bytes` apart.
void present_image_ring_push(uint32_t frame, const uint8_t* pixels, int width, int row_bytes,
                             int bottom_up);

// A whole picture of 0xAARRGGBB words; `row_pixels` apart.
void present_image_ring_push_argb(uint32_t frame, const uint32_t* pixels, int width, int height,
                                  int row_pixels);

void present_image_ring_set_frozen(int on);
int present_image_ring_frozen(void);

// The frames and the sequence numbers (from 1) that are kept. Pointers may be null.
void present_image_ring_span(uint32_t* oldest_frame, uint32_t* newest_frame, uint32_t* count);
void present_image_ring_sequence_span(uint32_t* oldest, uint32_t* newest);

// Red, green and blue bytes of a kept picture, to be given back to free(). 0 when there is none.
int present_image_ring_get_rgb(uint32_t frame, uint8_t** rgb, int* width, int* height);
int present_image_ring_get_sequence_rgb(uint32_t sequence, uint8_t** rgb, int* width, int* height,
                                        uint32_t* frame);

// ---- VRAM behind them ----
//
// What was shown at the end of the last 64 frames, as it lay in VRAM: for looking back at a
// flicker. The debug server starts the ring when the software renderer draws, since its VRAM costs
// nothing to read; otherwise it starts with the first question about it. The rest of VRAM is kept
// from the first time that somebody wants it. PSX_DISPLAY_RING=0 keeps all of it off. Emulation
// thread only.

inline constexpr int DISPLAYS_KEPT = 64;

struct DisplayRecord {
    uint32_t frame;
    bool valid;
    bool whole;  // all of VRAM, not only what was shown
    GpuDisplayInfo display;
    const uint16_t* vram;  // 1024 x 512
};

void display_ring_start();
bool display_ring_keep_all();  // of VRAM, from now on; false: it was kept already
bool display_ring_started();
void display_ring_freeze(bool frozen);

const DisplayRecord* display_ring_get(uint32_t frame);  // null: not kept

struct DisplayRingSpan {
    int valid;
    uint32_t oldest, newest;  // frames
};
DisplayRingSpan display_ring_span();

void fetch_vram();  // the copy in RAM, gpu_get_vram(), is whole after this
