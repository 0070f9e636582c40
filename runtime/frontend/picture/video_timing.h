// The guest's video standard. The GPU sets it from its display mode; the cycles of a frame and of a
// line (core/cpu/interrupts.h, core/time/root_counters.h) follow it, and so does the frontend's
// pacing. Emulation thread only.
#pragma once

#include <stdint.h>

#include "frontend/hooks.h"

extern uint32_t g_psx_lines_per_frame;

int psx_video_timing_is_pal(void);
uint32_t psx_video_timing_generation(void);  // counts the changes
