// Stages films, which the console shows with 24 bits a pixel, for the presenters. Games switch the
// display over before the first picture is there, so a film begins with two black frames instead of
// what lay in VRAM. Emulation thread only.
#pragma once

#include <cstdint>

#include "gpu/gpu_ports.h"

// Once for each frame that is shown.
void depth24_cutover_tick(bool depth24);
void depth24_cutover_reset();

// Fills `info.frame_height` rows of `width` pixels.
void depth24_stage_scanout(const GpuDisplayInfo& info, uint32_t* pixels, int width);
