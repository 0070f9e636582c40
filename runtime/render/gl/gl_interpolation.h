// Shows blends between guest frames, where the display is faster than the game. Emulation thread
// only.
#pragma once

#include "support/c_linkage.h"

PSX_C_BEGIN

// `blend`: 0 crossfade, 1 by motion, 2 hold. Rates in frames a second; a `present_rate` of 0 is the
// host's.
void gl_renderer_set_interpolation(int on, int blend, double host_rate, double present_rate,
                                   double guest_rate);
void gl_renderer_set_interpolation_blend(int blend);
void gl_renderer_set_interpolation_source(int source);  // 0 every VBlank, 1 new pictures
void gl_renderer_set_interpolation_suspended(int suspended);

// Whether presents wait for their time themselves, so that the frontend must not.
int gl_renderer_interpolation_owns_cadence(void);

PSX_C_END
