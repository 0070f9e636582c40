// Shows the guest's display area once a frame, by the road that the renderer in use offers:
// straight from the graphics card, or as a picture that the CPU stages. Emulation thread only.
#pragma once

#include <cstdint>

#include "gpu/gpu_ports.h"

void show_guest_picture();

// The last picture once more, with what lies over it, while the game stands still.
void show_paused_picture();

// The window has lost what it showed, or shows too much: the next picture counts, changed or not.
void forget_shown_picture();

// Begins anew: a dark display is shown once more.
void reset_guest_picture();

// After a state load: nothing that was shown before counts.
void expect_loaded_picture();

// States have no margins of wide pictures. What was shown before stays until the game has drawn.
void wait_for_margins();

// ---- Pictures of 24 bits ----
//
// Stages films, which the console shows with 24 bits a pixel, for the presenters. Games switch the
// display over before the first picture is there, so a film begins with two black frames instead of
// what lay in VRAM. Emulation thread only.

// Once for each frame that is shown.
void depth24_cutover_tick(bool depth24);
void depth24_cutover_reset();

// Fills `info.frame_height` rows of `width` pixels.
void depth24_stage_scanout(const GpuDisplayInfo& info, uint32_t* pixels, int width);
