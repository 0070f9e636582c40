// Blends pictures of the software renderer in place, so that games which draw only every other
// frame move more smoothly. Off unless PSX_SMOOTH_60FPS or PSX_FRAME_BLEND is set. Emulation thread
// only.
#pragma once

#include <cstddef>
#include <cstdint>

void psx_smooth_60fps_set(int on);

// A new picture after one that was shown twice becomes the mean of both; cuts stay sharp. A frame
// that is not `eligible` ends the comparison.
void smooth_60_present(uint32_t* pixels, unsigned width, unsigned height, bool eligible);

// Every picture becomes the mean of itself and the one before.
void blend_with_last_frame(uint32_t* pixels, size_t count);

void forget_smoothed_frame();
