// The operation table. What draws is mirrored: while the copy of VRAM in RAM has to be right
// without being read back from the card, the software renderer draws the same. Without a context it
// draws alone.
#include "render/gl/gl_backend.h"

#include <algorithm>

#include "gpu/soft_renderer.h"
#include "render/gl/gl_batch.h"
#include "render/gl/gl_draw_program.h"
#include "render/gl/gl_film.h"
#include "render/gl/gl_primitives.h"
#include "render/gl/gl_scale.h"
#include "render/gl/gl_vram.h"
#include "render/gl/gl_vram_rects.h"

namespace {

// A slot that draws with both renderers. The arguments are the same.
template <auto software, auto card>
struct Mirrored;

template <typename... Args, void (*software)(Args...), void (*card)(Args...)>
struct Mirrored<software, card> {
    static void draw(Args... args) {
        gl_film_follow_display();
        if (!gl_state.context) {
            software(args...);
            return;
        }
        if (gl_state.ram_is_right()) {
            gl_vram_flush_uploads();  // they are in RAM, where they are about to be drawn over
            software(args...);
        }
        card(args...);
    }
};

// A slot that reads VRAM: from RAM, once that is up to date.
template <auto software>
struct ReadBack;

template <typename Result, typename... Args, Result (*software)(Args...)>
struct ReadBack<software> {
    static Result read(Args... args) {
        gl_film_follow_display();
        gl_vram_read_back();
        return software(args...);
    }
};

// ---- State ----------------------------------------------------------------------------------

void init(uint16_t* vram) {
    gl_batch_flush();  // under the state that it was drawn with
    sw_renderer_init(vram);
    gl_draw = {};
}

void set_scale(int scale) {
    gl_state.requested_scale = std::clamp(scale, 1, GL_LARGEST_SCALE);
    sw_renderer_set_scale(1);
}

int scale() {
    return gl_state.context ? gl_state.scale : gl_state.requested_scale;
}

void set_texture_filter(int mode) {
    GlDrawOptions options = gl_draw_options();
    options.filter =
        mode >= FILTER_NEAREST && mode <= FILTER_EDGES ? GlTextureFilter(mode) : FILTER_NEAREST;
    gl_set_draw_options(options);
    sw_set_texture_filter(options.filter != FILTER_NEAREST);
}

int texture_filter() {
    return gl_draw_options().filter;
}

void set_semi_transparency(int enabled, int mode) {
    gl_draw.blend = enabled != 0;
    gl_draw.blend_mode = mode & 3;
    sw_set_semi_transparency(enabled, mode);
}

void set_mask_bits(int set, int check) {
    gl_draw.mask_set = set != 0;
    gl_draw.mask_check = check != 0;
    sw_set_mask_bits(set, check);
}

void set_texture_window(uint32_t window) {
    gl_draw.texture_window = window & 0xFFFFF;
    sw_set_texture_window(window);
}

void set_color_modulation(int r, int g, int b, int raw) {
    const int color[3] = {r, g, b};
    std::copy_n(color, 3, gl_draw.modulation);
    gl_draw.raw_texture = raw != 0;
    sw_set_color_modulation(r, g, b, raw);
}

void set_precise_triangle(int enabled, int32_t x0, int32_t y0, int32_t x1, int32_t y1, int32_t x2,
                          int32_t y2) {
    const int32_t x[3] = {x0, x1, x2}, y[3] = {y0, y1, y2};
    gl_draw.precise = enabled != 0;
    for (int i = 0; i < 3; ++i) {
        gl_draw.precise_x[i] = float(x[i]) / 65536;
        gl_draw.precise_y[i] = float(y[i]) / 65536;
    }
    sw_set_precise_triangle(enabled, x0, y0, x1, y1, x2, y2);
}

void set_perspective_triangle(int enabled, float q0, float q1, float q2) {
    const float weights[3] = {q0, q1, q2};
    gl_draw.perspective = enabled && q0 > 0 && q1 > 0 && q2 > 0;
    std::copy_n(weights, 3, gl_draw.weights);
    sw_set_perspective_triangle(enabled, q0, q1, q2);
}

void set_dither(int enabled) {
    gl_draw.dither = enabled != 0;
}

void set_draw_area(int left, int top, int right, int bottom) {
    const PixelRect area = {left, top, right, bottom};
    if (area != gl_draw.area) {
        gl_batch_flush();
        gl_draw.area = area;
    }
    sw_set_draw_area(left, top, right, bottom);
}

// ---- What the CPU writes --------------------------------------------------------------------

void vram_write(int x, int y, uint16_t pixel) {
    gl_film_follow_display();
    sw_vram_write(x, y, pixel);
    gl_vram_queue_upload(x, y, 1, 1);
}

void vram_transfer_in(int x, int y, int w, int h, const uint16_t* pixels) {
    gl_film_follow_display();
    sw_vram_transfer_in(x, y, w, h, pixels);
    gl_vram_queue_upload(x, y, w, h);
}

// The places of what this renderer does not do stay empty.
const GpuBackendOps GL_BACKEND = {
    .name = "opengl",
    .init = init,
    .set_scale = set_scale,
    .scale = scale,
    .set_texture_filter = set_texture_filter,
    .texture_filter = texture_filter,
    .set_semi_transparency = set_semi_transparency,
    .set_mask_bits = set_mask_bits,
    .set_texture_window = set_texture_window,
    .set_color_modulation = set_color_modulation,
    .set_precise_triangle = set_precise_triangle,
    .set_perspective_triangle = set_perspective_triangle,
    .set_dither = set_dither,
    .fill_rect = Mirrored<sw_fill_rect, gl_fill_rect>::draw,
    .copy_rect = Mirrored<sw_copy_rect, gl_copy_rect>::draw,
    .draw_flat_triangle = Mirrored<sw_draw_flat_triangle, gl_flat_triangle>::draw,
    .draw_gouraud_triangle = Mirrored<sw_draw_gouraud_triangle, gl_gouraud_triangle>::draw,
    .draw_textured_triangle = Mirrored<sw_draw_textured_triangle, gl_textured_triangle>::draw,
    .draw_shaded_textured_triangle =
        Mirrored<sw_draw_shaded_textured_triangle, gl_shaded_textured_triangle>::draw,
    .draw_flat_rect = Mirrored<sw_draw_flat_rect, gl_flat_rect>::draw,
    .draw_textured_rect = Mirrored<sw_draw_textured_rect, gl_textured_rect>::draw,
    .draw_textured_rect_scaled =
        Mirrored<sw_draw_textured_rect_scaled, gl_textured_rect_scaled>::draw,
    .draw_line = Mirrored<sw_draw_line, gl_line>::draw,
    .draw_shaded_line = Mirrored<sw_draw_shaded_line, gl_shaded_line>::draw,
    .render_display = ReadBack<sw_render_display>::read,
    .render_display_hires = ReadBack<sw_render_display_hires>::read,
    .vram_write = vram_write,
    .vram_read = ReadBack<sw_vram_read>::read,
    .vram_transfer_in = vram_transfer_in,
    .vram_transfer_out = ReadBack<sw_vram_transfer_out>::read,
    .set_draw_area = set_draw_area,
    .get_draw_area = sw_get_draw_area,
    .set_draw_offset = sw_set_draw_offset,
};

}  // namespace

const GpuBackendOps* gl_backend_get() {
    return &GL_BACKEND;
}

// ---- Triangles that the GPU projects itself, and depth: not drawn by this renderer yet ------

int gl_renderer_projective_supported() {
    return 0;
}
int gl_renderer_pgxp_render_wanted() {
    return 0;
}
void gl_renderer_draw_projected_triangle(const GlProjectedVertex[3], int, int, int, int, int, int) {
}
void gl_renderer_note_wide_triangle_recovery(int) {}
