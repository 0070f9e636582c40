// The last steps of every frame: what lies over the picture, screenshots, and the swap. Private to
// render/gl.
#pragma once

#include <vector>

#include "frontend/menus/osd.h"
#include "render/gl/gl_state.h"

// What lies over the picture, taken when the present is asked for: the render thread may draw it
// later.
struct GlMessages {
    int count = 0;
    OsdOverlay images[OSD_MOST_OVERLAYS];
    std::vector<uint32_t> pixels[OSD_MOST_OVERLAYS];
};
GlMessages gl_take_messages(const PixelRect& picture);

// Copies the frame into the window and shows it with everything that lies over it. `picture` is the
// part of the window that messages and menus use. Without `messages` they are as they are now.
// `generated`: it lies between two frames of the game.
void gl_show(const GlSurface& frame, const PixelRect& picture, const GlMessages* messages,
             bool generated = false);

// Forget what they keep on the card, which goes with the context.
void gl_show_end();
void gl_present_end();
