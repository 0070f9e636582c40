// The surfaces of wide pictures on OpenGL (render/hw_wide.h). Private to render/gl; the thread that
// owns the context.
#pragma once

#include "render/gl/gl_state.h"
#include "render/hw_device.h"

// Those of render/hw_wide.h, and one more for pictures between frames (render/gl/framegen).
constexpr int GL_WIDE_SURFACES = 5, GL_GENERATED_SURFACE = GL_WIDE_SURFACES;

bool gl_make_wide_surface(int surface, int width);
void gl_drop_wide_surface(int surface);
void gl_clear_wide_surface(int surface, const PixelRect& area, uint16_t color);
void gl_copy_to_wide_surface(int surface, const PixelRect& from, int column);
HwReplacement gl_wide_surface_image(int surface, const PixelRect& area);
// Of the picture, too.
bool gl_read_surface(int surface, const PixelRect& area, uint32_t* out, int stride);

// After a change of gl_state.scale. False: the card has no room for them all; `made` counts those
// that have a new one.
bool gl_rescale_wide_surfaces(int old_scale, uint64_t* made);

const GlSurface& gl_wide_surface(int surface);
GLuint gl_wide_depth_stencil(int surface);

// Before drawing inside `clip`; with `checks`, it spares the pixels that have the mask bit.
void gl_prepare_wide_mask(int surface, bool checks, const PixelRect& clip);
