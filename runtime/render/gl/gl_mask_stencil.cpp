#include "render/gl/gl_mask_stencil.h"

#include "render/gl/gl_state.h"

void gl_mask_stencil_update() {
    const PixelRect stale = gl_state.unstenciled.bounds();
    if (stale.empty()) {
        return;
    }
    gl_state.unstenciled.clear();
    gl_draw_into(
        {0, gl_state.stencil_framebuffer, gl_state.picture.width, gl_state.picture.height});
    gl_clip(gl_in_picture(stale));
    gl.Enable(GL_STENCIL_TEST);
    gl.StencilMask(MASK_STENCIL_BIT);
    gl.ClearStencil(0);
    gl.Clear(GL_STENCIL_BUFFER_BIT);
    gl.StencilFunc(GL_ALWAYS, MASK_STENCIL_BIT, MASK_STENCIL_BIT);
    gl.StencilOp(GL_KEEP, GL_KEEP, GL_REPLACE);
    gl_use_texture(0, gl_state.picture.texture);
    gl_draw_whole(gl_state.programs.mask_stencil);
}
