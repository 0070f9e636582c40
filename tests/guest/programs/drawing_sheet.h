// The drawing sheet: one cell for everything that the GPU can draw. The guest sends it to the GPU;
// on the host the same commands go to the plain GPU of tests/gpu, and both must end with the same
// VRAM.
#pragma once

#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif

void gpu_send(uint32_t word);  // to GP0
uint32_t gpu_receive(void);    // from GPUREAD

void draw_sheet(void);

#ifdef __cplusplus
}
#endif
