// What netplay adds to showing a frame. Nothing of it acts while no session runs. Emulation thread
// only.
#pragma once

#include <stdint.h>

#include "gpu/gpu_ports.h"

// From now on the software renderer decides what VRAM holds. OpenGL may show a finer picture of it.
void psx_frontend_netplay_force_sw_gpu(void);
int netplay_gl_dual_quality(void);  // 1 while it does

// The last picture again, about once a frame, while the session stalls.
void netplay_hold_last_present_tick(void);

// Whether a frame is shown although the guest runs after the others; `frames_remaining` are left.
int netplay_replay_catchup_should_live_present(uint32_t frames_remaining);

// Whether this frame of a match is shown. Films leave some out, as do frames that run again.
int netplay_shows_frame(const GpuDisplayInfo* display);

// The end of a frame: waits for the other players, then until the next frame is due.
void netplay_end_frame(int skipped);  // it was a fast one that nobody saw

int netplay_game_local_view(
    const GpuDisplayInfo* display);     // 1: the game draws one for this player
int netplay_local_viewport_slot(void);  // 0 left, 1 right, -1: the whole picture

// A picture was shown: for PSX_NETPLAY_TIMING.
void netplay_note_present(void);
enum { NETPLAY_PRESENT_GAPS = 128 };
typedef struct NetplayPresentGaps {
    int count;
    uint32_t ms[NETPLAY_PRESENT_GAPS];  // from picture to picture
} NetplayPresentGaps;
NetplayPresentGaps netplay_take_present_gaps(void);  // since the last call

// Crops packed rows to the local player's half; 1 when it did, with the width halved.
int crop_present_to_netplay_local_viewport(uint32_t* pixels, int* width, int rows);
