// Softens motion in a row of pictures in memory: each becomes the mean of itself and the one
// before. Pixels are 32 bits of four channels, strides bytes. Any thread, one at a time for each
// blend.
#pragma once

#include <stddef.h>
#include <stdint.h>

typedef struct FrameBlend FrameBlend;

FrameBlend* brannic_frame_blend_create(void);
void brannic_frame_blend_destroy(FrameBlend* blend);
void brannic_frame_blend_reset(FrameBlend* blend);  // the next picture has none before it

// 1 when the picture was blended. It is kept for the next one as it came.
int brannic_frame_blend_apply(FrameBlend* blend, void* pixels, int width, int height,
                              size_t stride);
// The same without keeping it.
int brannic_frame_blend_apply_holding(FrameBlend* blend, void* pixels, int width, int height,
                                      size_t stride);
