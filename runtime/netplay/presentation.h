// What netplay adds to showing a frame. Nothing of it acts while no session runs. Emulation thread
// only.
#pragma once

#include <stdint.h>

#include "support/c_linkage.h"

PSX_C_BEGIN

void psx_frontend_netplay_force_sw_gpu(void);
int netplay_gl_dual_quality(void);
void netplay_hold_last_present_tick(void);
int netplay_replay_catchup_should_live_present(uint32_t frames_remaining);
int netplay_local_viewport_slot(void);  // 0, 1 or -1
void netplay_note_present(void);

// Crops packed rows to the local player's half; 1 when it did, with the width halved.
int crop_present_to_netplay_local_viewport(uint32_t* pixels, int* width, int rows);

PSX_C_END
