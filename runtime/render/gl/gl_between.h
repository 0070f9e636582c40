// How the presenter lets pictures between guest frames be shown: blends of them
// (render/gl/gl_interpolation.h) or pictures of the motion between them (render/gl/framegen).
// Private to render/gl.
#pragma once

#include "render/gl/gl_state.h"

// The presenter has composed a frame; `moment` is for `show`. Shows what lies between it and the
// one before for as long as a guest frame takes. `displayed` is the part of VRAM that it shows.
// False: it is to be shown as usual.
bool gl_show_between(const GlSurface& frame, const PixelRect& displayed, bool is_new,
                     void (*show)(const GlSurface& frame, const void* moment), const void* moment);

// ---- For pictures that render passes have drawn (render/gl/gl_generations.h) ----

// When the next picture is due and how far they lie apart, in ticks. False: none will be.
bool gl_between_schedule(double* next_present, double* period);
// One that is due already, while the game still works.
bool gl_between_due(uint64_t* time);
void gl_between_consume();

// Two pictures of one size mixed; valid until the next call.
const GlSurface& gl_blend(const GlSurface& from, const GlSurface& to, float weight);
bool gl_interpolation_holds();

void gl_interpolation_end();  // the context is about to go

// ---- The render thread, with frame generation ----

// Shows the frame that is held back. False: none is.
bool gl_show_held();

// Shows a part of the surface instead, in the same place and with what lies over the frame.
void gl_show_instead(const GlSurface& surface, const PixelRect& texels);
