// The last steps of every frame: what lies over the picture, screenshots, and the swap. Private to
// render/gl.
#pragma once

#include "render/gl/gl_state.h"

// Copies the frame into the window and shows it with everything that lies over it now. `picture` is
// the part of the window that messages and menus use.
void gl_show(const GlSurface& frame, const PixelRect& picture);

// Forget what they keep on the card, which goes with the context.
void gl_show_end();
void gl_present_end();
