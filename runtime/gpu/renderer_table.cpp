#include "gpu/renderer_table.h"

#include <algorithm>
#include <cstdio>

#include "gpu/texel_range.h"
#include "render/gl/gl_backend.h"
#include "render/gl/gl_settings.h"
#include "render/vulkan/vk_backend.h"
#include "textures/texture_packs.h"

static_assert(sizeof(GpuBackendOps) == 45 * sizeof(void*), "a name and 44 operations");

namespace {

struct Forwarder {
    const GpuBackendOps* ops = &SW_BACKEND;
    int renderer = RENDERER_SOFTWARE;

    // What the replacement textures want to know about a draw.
    uint32_t texture_window = 0;
    int semi_transparent = 0;
    bool perspective = false;  // the next triangle has valid weights
} current;

// --- Replacement textures -----------------------------------------------------------------------

void texture_note(int kind, int x, int y, int w, int h) {
    current.ops->hd_texture_note(kind, x, y, w, h, 0, 0);
}

void note_overwritten(int x, int y, int w, int h) {
    if (current.ops->hd_texture_note) {
        texture_note(HD_NOTE_OVERWRITTEN, x, y, w, h);
    } else {
        gpu_hd_textures_invalidate(x, y, w, h);
    }
}

// Drawing covered this box (inclusive corners).
void note_drawn(int x0, int y0, int x1, int y1) {
    if (!gpu_hd_textures_active()) {
        return;
    }
    int left, top, right, bottom;
    current.ops->get_draw_area(&left, &top, &right, &bottom);
    x0 = std::max(x0, left);
    y0 = std::max(y0, top);
    x1 = std::min(x1, right);
    y1 = std::min(y1, bottom);
    if (x0 <= x1 && y0 <= y1) {
        note_overwritten(x0, y0, x1 - x0 + 1, y1 - y0 + 1);
    }
}

void note_triangle_drawn(int x0, int y0, int x1, int y1, int x2, int y2) {
    if (gpu_hd_textures_active()) {
        note_drawn(std::min({x0, x1, x2}), std::min({y0, y1, y2}), std::max({x0, x1, x2}),
                   std::max({y0, y1, y2}));
    }
    current.perspective = false;
}

void note_rect_drawn(int x, int y, int w, int h) {
    if (w > 0 && h > 0) {
        note_drawn(x, y, x + w - 1, y + h - 1);
    }
}

// Reading a pixel makes the Vulkan renderer finish its queued work, so that VRAM is up to date.
void settle_vram() {
    if (current.renderer == RENDERER_VULKAN) {
        current.ops->vram_read(0, 0);
    }
}

bool wants_texture_dump() {
    return current.renderer != RENDERER_OPENGL && gpu_hd_textures_dump_enabled();
}

void observe_texels(TexelRange u, TexelRange v, uint16_t clut_x, uint16_t clut_y,
                    uint16_t texpage) {
    settle_vram();
    const int texels[4] = {u.low, v.low, u.high, v.high};
    gpu_hd_textures_observe_draw(texpage, clut_x, clut_y, texels, current.texture_window,
                                 current.semi_transparent);
}

void observe_triangle(const int (&x)[3], const int (&y)[3], const int (&u)[3], const int (&v)[3],
                      uint16_t clut_x, uint16_t clut_y, uint16_t texpage) {
    auto range = [&](const int(&t)[3]) {
        return TexelRange(std::min({t[0], t[1], t[2]}), std::max({t[0], t[1], t[2]}),
                          current.perspective ? 0 : texel_growth(x, y, t));
    };
    observe_texels(range(u), range(v), clut_x, clut_y, texpage);
}

}  // namespace

// --- Selection ----------------------------------------------------------------------------------

void gr_set_backend(int renderer) {
    const GpuBackendOps* ops = nullptr;
    const char* name = "";
    if (renderer == RENDERER_VULKAN) {
        name = "vulkan";
        ops = vk_backend_get();
    } else if (renderer == RENDERER_OPENGL) {
        name = "opengl";
        ops = gl_backend_get();
    }
    if (ops) {
        std::printf("tessarune: renderer = %s (%s)\n", name, ops->name);
        current.ops = ops;
        current.renderer = renderer;
        return;
    }
    if (*name) {
        std::printf(
            "tessarune: renderer = %s requested but unavailable — falling back to software\n",
            name);
    }
    current.ops = &SW_BACKEND;
    current.renderer = RENDERER_SOFTWARE;
}

int gr_backend() {
    return current.renderer;
}

void gr_refresh_backend() {
    if (current.renderer == RENDERER_OPENGL) {
        current.ops = gl_backend_get();
    }
}

int gr_wide_supported() {
    return current.ops->render_wide_display != nullptr;
}

int psx_mod_texture_banks_supported() {
    return current.renderer == RENDERER_OPENGL && gl_renderer_texture_banks_supported();
}

// --- State --------------------------------------------------------------------------------------

void gr_init(uint16_t* vram) {
    gpu_hd_textures_set_vram(vram);
    current.ops->init(vram);
    current.texture_window = 0;
    current.semi_transparent = 0;
    current.perspective = false;
}

void gr_set_scale(int scale) {
    current.ops->set_scale(scale);
}
int gr_scale() {
    return current.ops->scale();
}
void gr_set_texture_filter(int mode) {
    current.ops->set_texture_filter(mode);
}
int gr_texture_filter() {
    return current.ops->texture_filter();
}

void gr_set_semi_transparency(int enabled, int mode) {
    current.ops->set_semi_transparency(enabled, mode);
    current.semi_transparent = enabled;
}

void gr_set_mask_bits(int set, int check) {
    current.ops->set_mask_bits(set, check);
}

void gr_set_texture_window(uint32_t window) {
    current.ops->set_texture_window(window);
    current.texture_window = window;
}

void gr_set_color_modulation(int r, int g, int b, int raw) {
    current.ops->set_color_modulation(r, g, b, raw);
}

void gr_set_precise_triangle(int enabled, int32_t x0, int32_t y0, int32_t x1, int32_t y1,
                             int32_t x2, int32_t y2) {
    if (current.ops->set_precise_triangle) {
        current.ops->set_precise_triangle(enabled, x0, y0, x1, y1, x2, y2);
    }
}

void gr_set_perspective_triangle(int enabled, float q0, float q1, float q2) {
    current.perspective = enabled && q0 > 0 && q1 > 0 && q2 > 0;
    if (current.ops->set_perspective_triangle) {
        current.ops->set_perspective_triangle(enabled, q0, q1, q2);
    }
}

void gr_set_depth_triangle(int enabled, float z0, float z1, float z2) {
    if (current.ops->set_depth_triangle) {
        current.ops->set_depth_triangle(enabled, z0, z1, z2);
    }
}

void gr_set_dither(int enabled) {
    if (current.ops->set_dither) {
        current.ops->set_dither(enabled);
    }
}

void gr_set_draw_area(int left, int top, int right, int bottom) {
    current.ops->set_draw_area(left, top, right, bottom);
}

void gr_get_draw_area(int* left, int* top, int* right, int* bottom) {
    current.ops->get_draw_area(left, top, right, bottom);
}

void gr_set_draw_offset(int x, int y) {
    current.ops->set_draw_offset(x, y);
}

// --- Drawing ------------------------------------------------------------------------------------

void gr_fill_rect(int x, int y, int w, int h, uint16_t color) {
    current.ops->fill_rect(x, y, w, h, color);
    if (gpu_hd_textures_active()) {
        note_overwritten(x, y, w, h);
    }
}

void gr_copy_rect(int src_x, int src_y, int dst_x, int dst_y, int w, int h) {
    if (!gpu_hd_textures_active()) {
        current.ops->copy_rect(src_x, src_y, dst_x, dst_y, w, h);
    } else if (current.ops->hd_texture_note) {
        current.ops->hd_texture_note(HD_NOTE_COPY_BEGINS, dst_x, dst_y, w, h, src_x, src_y);
        current.ops->copy_rect(src_x, src_y, dst_x, dst_y, w, h);
        current.ops->hd_texture_note(HD_NOTE_COPY_ENDED, dst_x, dst_y, w, h, src_x, src_y);
    } else {
        settle_vram();
        gpu_hd_textures_begin_copy(src_x, src_y, dst_x, dst_y, w, h);
        current.ops->copy_rect(src_x, src_y, dst_x, dst_y, w, h);
        settle_vram();
        gpu_hd_textures_end_copy();
    }
}

void gr_draw_flat_triangle(int x0, int y0, int x1, int y1, int x2, int y2, uint16_t color) {
    current.ops->draw_flat_triangle(x0, y0, x1, y1, x2, y2, color);
    note_triangle_drawn(x0, y0, x1, y1, x2, y2);
}

void gr_draw_gouraud_triangle(int x0, int y0, uint16_t c0, int x1, int y1, uint16_t c1, int x2,
                              int y2, uint16_t c2) {
    current.ops->draw_gouraud_triangle(x0, y0, c0, x1, y1, c1, x2, y2, c2);
    note_triangle_drawn(x0, y0, x1, y1, x2, y2);
}

void gr_draw_textured_triangle(int x0, int y0, int u0, int v0, int x1, int y1, int u1, int v1,
                               int x2, int y2, int u2, int v2, uint16_t clut_x, uint16_t clut_y,
                               uint16_t texpage) {
    if (wants_texture_dump()) {
        observe_triangle({x0, x1, x2}, {y0, y1, y2}, {u0, u1, u2}, {v0, v1, v2}, clut_x, clut_y,
                         texpage);
    }
    current.ops->draw_textured_triangle(x0, y0, u0, v0, x1, y1, u1, v1, x2, y2, u2, v2, clut_x,
                                        clut_y, texpage);
    note_triangle_drawn(x0, y0, x1, y1, x2, y2);
}

void gr_draw_shaded_textured_triangle(int x0, int y0, int u0, int v0, uint32_t c0, int x1, int y1,
                                      int u1, int v1, uint32_t c1, int x2, int y2, int u2, int v2,
                                      uint32_t c2, uint16_t clut_x, uint16_t clut_y,
                                      uint16_t texpage) {
    if (wants_texture_dump()) {
        observe_triangle({x0, x1, x2}, {y0, y1, y2}, {u0, u1, u2}, {v0, v1, v2}, clut_x, clut_y,
                         texpage);
    }
    current.ops->draw_shaded_textured_triangle(x0, y0, u0, v0, c0, x1, y1, u1, v1, c1, x2, y2, u2,
                                               v2, c2, clut_x, clut_y, texpage);
    note_triangle_drawn(x0, y0, x1, y1, x2, y2);
}

void gr_draw_flat_rect(int x, int y, int w, int h, uint16_t color) {
    current.ops->draw_flat_rect(x, y, w, h, color);
    note_rect_drawn(x, y, w, h);
}

void gr_draw_textured_rect(int x, int y, int w, int h, int u, int v, uint16_t clut_x,
                           uint16_t clut_y, uint16_t texpage) {
    if (wants_texture_dump()) {
        observe_texels({u, u + w, w}, {v, v + h, h}, clut_x, clut_y, texpage);
    }
    current.ops->draw_textured_rect(x, y, w, h, u, v, clut_x, clut_y, texpage);
    note_rect_drawn(x, y, w, h);
}

void gr_draw_textured_rect_scaled(int x, int y, int w, int h, int u0, int v0, int u1, int v1,
                                  uint16_t clut_x, uint16_t clut_y, uint16_t texpage) {
    if (wants_texture_dump()) {
        observe_texels({u0, u1, u1 - u0}, {v0, v1, v1 - v0}, clut_x, clut_y, texpage);
    }
    current.ops->draw_textured_rect_scaled(x, y, w, h, u0, v0, u1, v1, clut_x, clut_y, texpage);
    note_rect_drawn(x, y, w, h);
}

void gr_draw_line(int x0, int y0, int x1, int y1, uint16_t color) {
    current.ops->draw_line(x0, y0, x1, y1, color);
    note_drawn(std::min(x0, x1), std::min(y0, y1), std::max(x0, x1), std::max(y0, y1));
}

void gr_draw_shaded_line(int x0, int y0, uint16_t c0, int x1, int y1, uint16_t c1) {
    current.ops->draw_shaded_line(x0, y0, c0, x1, y1, c1);
    note_drawn(std::min(x0, x1), std::min(y0, y1), std::max(x0, x1), std::max(y0, y1));
}

// --- VRAM ---------------------------------------------------------------------------------------

void gr_render_display(uint32_t* out, int stride, int x, int y, int w, int h) {
    current.ops->render_display(out, stride, x, y, w, h);
}

void gr_render_display_hires(uint32_t* out, int stride, int x, int y, int w, int h) {
    current.ops->render_display_hires(out, stride, x, y, w, h);
}

void gr_vram_write(int x, int y, uint16_t pixel) {
    current.ops->vram_write(x, y, pixel);
    if (gpu_hd_textures_active()) {
        note_overwritten(x, y, 1, 1);
    }
}

uint16_t gr_vram_read(int x, int y) {
    return current.ops->vram_read(x, y);
}

void gr_vram_transfer_in(int x, int y, int w, int h, const uint16_t* pixels) {
    current.ops->vram_transfer_in(x, y, w, h, pixels);
    if (!gpu_hd_textures_active()) {
        return;
    }
    if (current.ops->hd_texture_note) {
        texture_note(HD_NOTE_UPLOADED, x, y, w, h);
    } else {
        gpu_hd_textures_track_upload(x, y, w, h, pixels);
    }
}

void gr_vram_transfer_out(int x, int y, int w, int h, uint16_t* pixels) {
    current.ops->vram_transfer_out(x, y, w, h, pixels);
}

void gr_vram_upload_begin(int x, int y, int w, int h) {
    gr_vram_upload_set_open(1);
    if (!gpu_hd_textures_active()) {
        return;
    }
    if (current.ops->hd_texture_note) {
        texture_note(HD_NOTE_UPLOAD_BEGINS, x, y, w, h);
    } else {
        gpu_hd_textures_begin_upload(x, y, w, h);
    }
}

void gr_vram_upload_commit(int x, int y, int w, int h, const uint16_t* pixels) {
    gr_vram_transfer_in(x, y, w, h, pixels);
    gr_vram_upload_set_open(0);
}

void gr_vram_upload_set_open(int open) {
    if (current.ops->vram_upload_open) {
        current.ops->vram_upload_open(open);
    }
}

// --- The native-wide canvas ---------------------------------------------------------------------

void gr_wide_configure(int width, int margin) {
    if (current.ops->wide_configure) {
        current.ops->wide_configure(width, margin);
    }
}

void gr_wide_set_view(int enabled, int x_offset, int clip_left, int clip_right) {
    if (current.ops->wide_set_view) {
        current.ops->wide_set_view(enabled, x_offset, clip_left, clip_right);
    }
}

void gr_wide_set_target(int key) {
    if (current.ops->wide_set_target) {
        current.ops->wide_set_target(key);
    }
}

void gr_wide_disable_target() {
    if (current.ops->wide_disable_target) {
        current.ops->wide_disable_target();
    }
}

void gr_wide_clear(int key, int y, int h, uint16_t color) {
    if (current.ops->wide_clear) {
        current.ops->wide_clear(key, y, h, color);
    }
}

void gr_wide_clear_margins(int key, int y, int h, uint16_t color, int sides) {
    if (current.ops->wide_clear_margins) {
        current.ops->wide_clear_margins(key, y, h, color, sides);
    }
}

int gr_render_wide_display(uint32_t* out, int stride, int key, int y, int h) {
    return current.ops->render_wide_display
               ? current.ops->render_wide_display(out, stride, key, y, h)
               : 0;
}

int gr_wide_dump_full(uint32_t* out, int capacity_pixels, int* width, int* height, int key) {
    return current.ops->wide_dump_full
               ? current.ops->wide_dump_full(out, capacity_pixels, width, height, key)
               : 0;
}

void gr_wide_feedback_rect(int src_key, int src_x, int src_y, int dst_x, int dst_y, int w, int h,
                           int r, int g, int b, int raw, int mode) {
    if (current.ops->wide_feedback_rect) {
        current.ops->wide_feedback_rect(src_key, src_x, src_y, dst_x, dst_y, w, h, r, g, b, raw,
                                        mode);
    }
}
