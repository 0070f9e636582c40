// The picture's stencil tells where the mask bit is set, for drawing that must spare such pixels.
// Most games never ask for that, so the stencil is only brought up to date when it is needed.
// Private to render/gl.
#pragma once

#include "render/gl/gl_functions.h"

constexpr GLuint MASK_STENCIL_BIT = 1;

void gl_mask_stencil_update();
