// Replaces the frames of the game's movies by pictures from a folder. Emulation thread only.
#pragma once

#include <stdint.h>

#include "support/c_linkage.h"

// Where the movie is, so that a frame is found again after jumps.
typedef struct GpuFmvRequest {
    uint64_t guest_cycles;
    uint64_t frame_count;
    uint32_t load_epoch;  // advances with every loaded state
    uint32_t stream_generation;
    uint32_t stream_lba, delivered_lba;
    uint64_t decode_count;
} GpuFmvRequest;

typedef struct GpuFmvFrame {
    const uint8_t* rgba;
    int32_t width, height;
    uint64_t generation;  // changes with the picture
} GpuFmvFrame;

PSX_C_BEGIN

// 1 when there is a picture for this decoded frame.
int gpu_fmv_hd_lookup(const uint32_t* pixels, int width, int height, int active_width,
                      const GpuFmvRequest* request, GpuFmvFrame* frame);
void gpu_fmv_hd_reset_tracking(void);
void gpu_fmv_hd_shutdown(void);
int gpu_fmv_hd_debug_json(char* text, int size);  // length written

PSX_C_END
