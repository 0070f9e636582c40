#include "render/gl/gl_vram_rects.h"

#include "gpu/wrapped_rect.h"
#include "render/gl/gl_batch.h"
#include "render/gl/gl_mask_stencil.h"
#include "render/gl/gl_primitives.h"
#include "render/gl/gl_vram.h"

namespace {

void finish_drawing() {
    gl_batch_flush();
    gl_vram_flush_uploads();
}

// Copies up to `h` rows as they are now.
void copy_rows(int src_x, int src_y, int dst_x, int dst_y, int w, int h) {
    const int s = gl_state.scale;
    if (!gl_gather_rect(src_x, src_y, w, h)) {
        return;
    }
    if (gl_draw.mask_check) {
        gl_mask_stencil_update();
    }
    gl_draw_into(gl_state.picture);
    gl_switch(GL_STENCIL_TEST, gl_draw.mask_check);
    gl.StencilFunc(GL_EQUAL, 0, MASK_STENCIL_BIT);
    gl.StencilOp(GL_KEEP, GL_KEEP, GL_KEEP);
    gl_use_texture(0, gl_state.scratch.texture);
    const GLuint program = gl_state.programs.copy;
    gl.UseProgram(program);
    gl.Uniform1i(gl_uniform(program, "u_mask"), gl_draw.mask_set);
    for_each_wrapped_piece(dst_x, dst_y, w, h, [&](const PixelRect& piece, int column, int row) {
        gl_clip(gl_in_picture(piece));
        gl.Uniform2i(gl_uniform(program, "u_offset"), (column - piece.x0) * s,
                     (row - piece.y0) * s);
        gl_draw_whole(program);
        gl_vram_note_drawn(piece, true);
    });
}

}  // namespace

bool gl_gather_rect(int x, int y, int w, int h) {
    const int s = gl_state.scale;
    if (!gl_grow_surface(gl_state.scratch, w * s, h * s)) {
        return false;
    }
    gl_draw_into(gl_state.scratch);
    gl.BindFramebuffer(GL_READ_FRAMEBUFFER, gl_state.picture.framebuffer);
    for_each_wrapped_piece(x, y, w, h, [s](const PixelRect& piece, int column, int row) {
        const PixelRect from = gl_in_picture(piece);
        const int left = column * s, top = row * s;
        gl.BlitFramebuffer(from.x0, from.y0, from.x1 + 1, from.y1 + 1, left, top,
                           left + from.x1 + 1 - from.x0, top + from.y1 + 1 - from.y0,
                           GL_COLOR_BUFFER_BIT, GL_NEAREST);
    });
    return true;
}

void gl_fill_rect(int x, int y, int w, int h, uint16_t color) {
    if (w <= 0 || h <= 0) {
        return;
    }
    finish_drawing();
    gl_draw_into(gl_state.picture);
    const auto level = [color](int shift) { return float((color >> shift & 31) << 3) / 255; };
    gl.ClearColor(level(0), level(5), level(10), 0);
    for_each_wrapped_piece(x, y, w, h, [](const PixelRect& piece, int, int) {
        gl_clip(gl_in_picture(piece));
        gl.Clear(GL_COLOR_BUFFER_BIT);
        gl_vram_note_drawn(piece, true);
    });
}

void gl_copy_rect(int src_x, int src_y, int dst_x, int dst_y, int w, int h) {
    if (w <= 0 || h <= 0) {
        return;
    }
    finish_drawing();
    // The console copies row by row. Where the target lies a little below the source, it meets rows
    // that it has written itself, and the first ones repeat.
    const int down = (dst_y - src_y) & (VRAM_HEIGHT - 1);
    const int aside = (dst_x - src_x) & (VRAM_WIDTH - 1);
    const bool meets_itself = down > 0 && down < h && (aside < w || VRAM_WIDTH - aside < w);
    const int rows = meets_itself ? down : h;
    for (int row = 0; row < h; row += rows) {
        copy_rows(src_x, src_y + row, dst_x, dst_y + row, w, std::min(rows, h - row));
    }
}
