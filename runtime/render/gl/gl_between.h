// How the presenter lets pictures between guest frames be shown (render/gl/gl_interpolation.h).
// Private to render/gl.
#pragma once

#include "render/gl/gl_state.h"

// The presenter has composed a frame; `moment` is for `show`. Shows what lies between it and the one
// before for as long as a guest frame takes. False: it is to be shown as usual.
bool gl_show_between(const GlSurface& frame, bool is_new,
                     void (*show)(const GlSurface& frame, const void* moment), const void* moment);

void gl_interpolation_end();  // the context is about to go
