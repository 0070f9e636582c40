#include "render/gl/gl_settings.h"

#include <algorithm>
#include <cmath>

#include "render/gl/gl_device.h"
#include "render/gl/gl_present.h"
#include "render/hw_draw.h"
#include "render/hw_operations.h"
#include "render/hw_vram.h"

GlPictureOptions gl_picture_options;

namespace {

// The thread that presents reads them.
void change_options(const GlPictureOptions& options) {
    if (options != gl_picture_options) {
        hw_take_back("picture_options");
        gl_picture_options = options;
        gl_renderer_invalidate_present();
    }
}

}  // namespace

void gl_renderer_set_cpu_auth_dual(int on) {
    hw_set_dual(on != 0);
}
int gl_renderer_cpu_auth_dual() {
    return hw.dual;
}

// ---- Drawing --------------------------------------------------------------------------------

int gl_renderer_accurate_blending() {
    return hw_options.accurate_blending;
}
int gl_renderer_dithering() {
    return hw_options.dithering;
}
int gl_renderer_texture_lod() {
    return gl_draw_options().level_of_detail;
}
int gl_renderer_anisotropy() {
    return gl_draw_options().anisotropy;
}

void gl_renderer_set_accurate_blending(int on) {
    hw_set_options({.dithering = hw_options.dithering, .accurate_blending = on != 0});
}

void gl_renderer_set_dithering(int mode) {
    hw_set_options({.dithering = mode == 1 || mode == 2 ? mode : 0,
                    .accurate_blending = hw_options.accurate_blending});
}

void gl_renderer_set_texture_lod(int on, int anisotropy) {
    GlDrawOptions options = gl_draw_options();
    options.level_of_detail = on != 0;
    options.anisotropy = std::clamp(anisotropy, 1, 16);
    gl_set_draw_options(options);
}

// Texture windows travel with the vertices and never end a batch.
void gl_renderer_set_texture_window_batching(int) {}

// ---- The shown picture ----------------------------------------------------------------------

void gl_renderer_set_display_aspect(int width, int height) {
    GlPictureOptions options = gl_picture_options;
    const bool valid = width > 0 && height > 0;
    options.aspect_width = valid ? width : 4;
    options.aspect_height = valid ? height : 3;
    change_options(options);
}

void gl_renderer_set_scanlines(int on, float strength) {
    GlPictureOptions options = gl_picture_options;
    options.scanlines = on != 0;
    options.scanline_strength = std::clamp(strength, 0.0f, 1.0f);
    change_options(options);
}

void gl_renderer_set_post_gamma(float gamma) {
    GlPictureOptions options = gl_picture_options;
    gamma = std::isfinite(gamma) ? std::clamp(gamma, 0.5f, 3.0f) : 1;
    options.gamma = std::abs(gamma - 1) <= 0.005f ? 1 : gamma;
    change_options(options);
}

float gl_renderer_get_post_gamma() {
    return gl_picture_options.gamma;
}

void gl_renderer_set_fmv_filter(int filter) {
    if (filter >= FILM_NEAREST && filter <= FILM_BICUBIC) {
        GlPictureOptions options = gl_picture_options;
        options.film_filter = GlFilmFilter(filter);
        change_options(options);
    }
}

void gl_renderer_set_fmv_chroma_smoothing(int on) {
    GlPictureOptions options = gl_picture_options;
    options.film_chroma_smoothing = on != 0;
    change_options(options);
}

// ---- Not there yet: fitting wide pictures to the card, and depth -------------------------------

void gl_renderer_set_wide_fast(int) {}
bool gl_renderer_fit_wide_aspect(int, int*, int*) {
    return false;
}

void gl_renderer_set_pgxp_depth(int) {}
void gl_renderer_set_pgxp_depth_threshold(float) {}
void gl_renderer_set_pgxp_color_perspective(int) {}
void gl_renderer_set_pgxp_seam(int) {}
