// Draws a picture into a part of a surface, scaled as its size asks for. Private to render/gl.
#pragma once

#include "render/gl/gl_settings.h"
#include "render/gl/gl_state.h"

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
