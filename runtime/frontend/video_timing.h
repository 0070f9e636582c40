// The guest's video standard and what follows from it in guest cycles. The GPU sets it from its
// display mode; guest time and the frontend's pacing read it. Emulation thread only.
#pragma once

#include <stdint.h>

#include "support/c_linkage.h"

PSX_C_BEGIN

extern uint32_t g_psx_vblank_cycles;  // guest cycles from one VBlank to the next
extern uint32_t g_psx_hblank_cycles;  // guest cycles of one line
extern uint32_t g_psx_lines_per_frame;

int psx_video_timing_set_pal(int pal);  // 1 when this changed the standard
int psx_video_timing_is_pal(void);
uint32_t psx_video_timing_generation(void);  // counts the changes

PSX_C_END
