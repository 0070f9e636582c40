// Surfaces that render passes copy parts of VRAM into. Private to render/gl; the thread that owns
// the context.
#pragma once

#include "render/gl/gl_state.h"

struct RenderPassGlDiag;

enum PassPixels { PASS_PICTURE, PASS_PICTURE_WITH_STENCIL, PASS_WORDS };

struct PassSurface {
    GlSurface color;
    GLuint stencil = 0;
};

// Makes the surface exactly so large; one that is stays as it is. False: refused, with what the
// driver said in the diagnostics.
bool pass_make_surface(PassSurface& surface, int width, int height, PassPixels pixels,
                       RenderPassGlDiag& diag);
void pass_delete_surface(PassSurface& surface);
uint32_t pass_surfaces_made();  // ever: making them takes time that no pass usually does

// Copies between framebuffers, pixel by pixel. `to` is the lower left corner.
void pass_blit(const GlSurface& from, const PixelRect& part, const GlSurface& to, int x, int y,
               GLbitfield what = GL_COLOR_BUFFER_BIT);

// A part of VRAM's picture, as fine as it is.
inline bool pass_copy_picture(const PixelRect& area, PassSurface& to, RenderPassGlDiag& diag) {
    const PixelRect part = gl_in_picture(area);
    if (!pass_make_surface(to, part.width(), part.height(), PASS_PICTURE, diag)) {
        return false;
    }
    pass_blit(gl_state.picture.color, part, to.color, 0, 0);
    return true;
}
