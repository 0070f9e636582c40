// The console's echo: a net of delay lines in sound RAM, worked through at half the sample rate.
// The mixer hands it every frame. Emulation thread only.
#pragma once

#include <cstdint>

// Takes a frame's input and replaces it by the echo that the frame hears.
void spu_reverb_frame(int32_t frame[2]);

// One of its registers, or the start of its work area, was written.
void spu_reverb_registers_changed();
