// Turns the guest's display area into the picture in the window. The frontend step calls one of the
// presenters once a frame. Rectangles are VRAM pixels. Emulation thread only.
#pragma once

#include <cstdint>

#include "gpu/renderer.h"

extern const Presenter GL_PRESENTER;

// For pictures between two of the game's: puts one into the window's frame as the last of those
// was, and shows such a frame at once. Private to render/gl.
struct GlSurface;
const GlSurface& gl_compose_between(const GlSurface& picture);
int gl_shown_texels();  // how wide the last picture was, with its margins
void gl_show_extra(const GlSurface& frame);

// The same on the render thread, with frame generation.

// Shows the frame that is held back. False: none is.
bool gl_show_held();

// Shows a part of the surface instead, in the same place and with what lies over the frame.
void gl_show_instead(const GlSurface& surface, const PixelRect& texels);

// `linear` scales smoothly, `force_4_3` ignores the display aspect.
void gl_renderer_present_vram(int x, int y, int width, int height, int linear, int force_4_3);

void gl_renderer_present(const StagedPicture& picture);  // made by the CPU
// 0 when there is nothing to draw into; the second shows the last picture once more, if there is
// one.
int gl_renderer_present_blank(void);
int gl_renderer_present_hold_last(void);
void gl_renderer_invalidate_present(void);  // nothing that was shown counts any more

// Pictures that the render thread got, and those that it left out because it was behind. Any
// thread.
void gl_renderer_recorded_presents(uint64_t* total, uint64_t* late);

// The picture around the game's picture, 8-bit RGBA, copied. Null removes it. 0 when it failed.
int gl_renderer_set_bezel(const unsigned char* rgba, int width, int height);
