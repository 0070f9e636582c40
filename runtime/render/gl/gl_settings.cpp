#include "render/gl/gl_settings.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "render/gl/gl_context.h"
#include "render/gl/gl_device.h"
#include "render/gl/gl_present.h"
#include "render/gl/gl_state.h"
#include "render/hw_depth.h"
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

void gl_renderer_set_screen_colors(const uint32_t* colors) {
    GlPictureOptions options = gl_picture_options;
    options.screen_colors = colors;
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

bool gl_renderer_fit_wide_aspect(int columns, int* aspect_width, int* aspect_height) {
    const int scale = std::max({1, gl_requested_scale(), gl_known_scale()});
    if (!gl_state.context || gl_state.largest_texture < 1) {
        return false;
    }
    const int most = gl_state.largest_texture >= VRAM_HEIGHT * scale
                         ? std::max(gl_state.largest_texture / scale, 1)
                         : 1;
    const int wide = 3 * *aspect_width, narrow = 4 * *aspect_height;
    const int margin = columns > 0 && narrow > 0 && wide > narrow
                           ? (narrow + columns * (wide - narrow)) / (2 * narrow)
                           : 0;
    if (columns + 2 * margin <= most) {
        return false;
    }
    const int width = 4 * (most - 1), height = 3 * columns;
    const bool is_wider = most - 1 > columns;
    const int divisor = is_wider ? std::gcd(width, height) : 1;
    *aspect_width = is_wider ? width / divisor : 4;
    *aspect_height = is_wider ? height / divisor : 3;
    return true;
}

// ---- Surfaces in space --------------------------------------------------------------------------

namespace {

template <typename T>
void set_depth_option(T HwDepthOptions::*option, T value) {
    HwDepthOptions options = hw_depth_options;
    options.*option = value;
    hw_set_depth_options(options);
}

}  // namespace

void gl_renderer_set_pgxp_depth(int on) {
    set_depth_option(&HwDepthOptions::sorts, on != 0);
}
int gl_renderer_get_pgxp_depth() {
    return hw_depth_options.sorts;
}
void gl_renderer_set_pgxp_depth_threshold(float threshold) {
    set_depth_option(&HwDepthOptions::new_scene, threshold);
}
void gl_renderer_set_pgxp_color_perspective(int on) {
    set_depth_option(&HwDepthOptions::colors_in_space, on != 0);
}
void gl_renderer_set_pgxp_seam(int mode) {
    set_depth_option(&HwDepthOptions::seams, std::clamp(mode, 0, int(SEAMS_WIDE)));
}
