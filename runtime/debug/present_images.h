// Small pictures of the last 600 frames that were shown: 120 rows, up to 720 columns, 65536
// colours. Memory (about 100 MB) is taken with the first picture. Emulation thread only.
#pragma once

#include <stdint.h>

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
