// How pictures come into the window: scaled as their size asks for, and then, at the end of every
// frame, with what lies over them, screenshots, and the swap. Private to render/gl.
#pragma once

#include <vector>

#include "frontend/menus/osd.h"
#include "render/gl/gl_backend.h"
#include "render/gl/gl_state.h"

// A picture, and the part of a surface that it is drawn into.
struct GlQuad {
    const GlSurface& picture;     // the first row is the top one
    PixelRect target;             // in the surface's pixels, from its lower left corner
    float x = 0, y = 0;           // the part to show, in texels
    float width = 0, height = 0;  // 0: all of it
    bool smooth = false;
    GlFilmFilter film_filter = FILM_NEAREST;  // only with `smooth`
    bool smooth_chroma = false;
    float scanlines = 0;      // rows of the console's picture; 0: none are drawn
    bool overlay = false;     // transparent where the texture is
    bool of_console = false;  // in the console's colours, for the television that the player chose
};

void gl_draw_quad(const GlQuad& quad);

uint64_t gl_smooth_chroma_quads();  // drawn so far

// ---- The end of a frame ----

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
// `generated`: it lies between two frames of the game. Where somebody has asked for screenshots
// (frontend/picture/present_telemetry.h), they are written now. For measurements,
// PSX_PRESENT_SHOT_BURST makes one request take that many pictures in a row, and with
// PSX_PRESENT_SHOT_GENERATED a single one waits for a generated picture.
void gl_show(const GlSurface& frame, const PixelRect& picture, const GlMessages* messages,
             bool generated = false);

// Forget what they keep on the card, which goes with the context.
void gl_show_end();
void gl_present_end();
