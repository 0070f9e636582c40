// Every presenter composes its picture into `frame`, a surface of the window's size, and hands that
// on to be shown. So the last picture is at hand while the game stands still.
#include "render/gl/gl_present.h"

#include <algorithm>
#include <memory>
#include <optional>
#include <utility>

#include "debug/hooks.h"
#include "frontend/frame_pacing.h"
#include "frontend/host_services.h"
#include "frontend/menus/osd.h"
#include "frontend/menus/savestate_menu.h"
#include "frontend/picture/present_telemetry.h"
#include "gpu/gpu_ports.h"
#include "gpu/wrapped_rect.h"
#include "render/gl/gl_between.h"
#include "render/gl/gl_context.h"
#include "render/gl/gl_device.h"
#include "render/gl/gl_interpolation.h"
#include "render/gl/gl_post_effects.h"
#include "render/gl/gl_quad.h"
#include "render/gl/gl_scale_change.h"
#include "render/gl/gl_settings.h"
#include "render/gl/gl_show.h"
#include "render/gl/gl_wide.h"
#include "render/hw_operations.h"
#include "render/hw_present.h"
#include "render/hw_vram.h"
#include "render/hw_wide.h"
#include "settings/settings.h"
#include "state/rewind.h"
#include "textures/movie_frames.h"

namespace {

constexpr int CONSOLE_LINES = 240, FEWEST_FULL_LINES = 192;

struct Present {
    GlSurface frame;
    bool has_frame = false;
    PixelRect picture = {};  // where in it the game's picture is

    // Textures alone: the last picture that the CPU made, and the one around the game's.
    GlSurface image, bezel;
    bool film = false;
} present;

// ---- Places in the window -------------------------------------------------------------------

PixelRect fit_display(int window_width, int window_height) {
    return hw_fit(window_width, window_height, gl_picture_options.aspect_width,
                  gl_picture_options.aspect_height);
}

PixelRect fit_display(bool force_4_3) {
    const GlSurface& frame = present.frame;
    return force_4_3 ? hw_fit(frame.width, frame.height, 4, 3)
                     : fit_display(frame.width, frame.height);
}

// ---- The program around a present -----------------------------------------------------------

// What it is like when a present is asked for. The render thread draws it a little later.
struct Moment : HwMoment {
    int width = 0, height = 0;         // of the window
    std::optional<GlMessages> copies;  // for the render thread
};

Moment this_moment() {
    Moment moment = {hw_this_moment()};
    SDL_GetWindowSizeInPixels(gl_state.window, &moment.width, &moment.height);
    return moment;
}

// A picture from memory, for the next quad.
void load_image(const void* pixels, int width, int height, GLenum format) {
    GlSurface& image = present.image;
    if (image.width != width || image.height != height) {
        gl_delete_surface(image);
        image = {gl_make_texture(GL_RGBA8, width, height, format, GL_UNSIGNED_BYTE, pixels), 0,
                 width, height};
    } else {
        gl_use_texture(0, image.texture);
        gl.TexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, width, height, format, GL_UNSIGNED_BYTE, pixels);
    }
}

// ---- Steps of every present -----------------------------------------------------------------

void begin_frame() {
    gl_draw_into(present.frame);
    gl.ClearColor(0, 0, 0, 1);
    gl.Clear(GL_COLOR_BUFFER_BIT);
}

// The last picture moves over, for as long as the game stands still.
void change_frame_size(int width, int height) {
    GlSurface old = present.frame;
    const PixelRect from = present.picture;
    present.frame = {};
    hw_forget_presented();
    if (gl_grow_surface(present.frame, width, height) && present.has_frame) {
        const PixelRect to = present.picture = hw_fit(width, height, from.width(), from.height());
        begin_frame();
        gl.BindFramebuffer(GL_READ_FRAMEBUFFER, old.framebuffer);
        gl.BlitFramebuffer(from.x0, from.y0, from.x1 + 1, from.y1 + 1, to.x0, to.y0, to.x1 + 1,
                           to.y1 + 1, GL_COLOR_BUFFER_BIT, GL_LINEAR);
    }
    gl_delete_surface(old);
}

// Makes the frame as large as the window. False: there is nothing to draw into.
bool follow_window(const Moment& moment) {
    if (moment.width <= 0 || moment.height <= 0) {
        return false;
    }
    if (moment.width != present.frame.width || moment.height != present.frame.height) {
        change_frame_size(moment.width, moment.height);
    }
    return present.frame.framebuffer != 0;
}

// For presents that are drawn at once. False: there is nothing to draw into.
bool begin_now(Moment* moment) {
    if (!gl_state.context) {
        return false;
    }
    hw_take_back("present");
    *moment = this_moment();
    return follow_window(*moment);
}

void draw_bezel(const PixelRect& picture) {
    const GlSurface &frame = present.frame, &bezel = present.bezel;
    const PixelRect whole = {0, 0, frame.width - 1, frame.height - 1};
    if (bezel.texture && picture != whole) {
        gl_draw_quad({.texture = bezel.texture,
                      .texture_width = float(bezel.width),
                      .texture_height = float(bezel.height),
                      .x = 0,
                      .y = 0,
                      .width = float(bezel.width),
                      .height = float(bezel.height),
                      .target = whole,
                      .smooth = true});
    }
}

void show(const GlSurface& frame, const void* moment) {
    const auto& copies = static_cast<const Moment*>(moment)->copies;
    gl_show(frame, fit_display(false), copies ? &*copies : nullptr);
}

void show_frame(const Moment& moment, bool of_vram, bool blends = false, bool is_new = true) {
    present.has_frame = true;
    hw_note_presented(of_vram, moment);
    if (!blends || !gl_show_between(present.frame, is_new, show, &moment)) {
        show(present.frame, &moment);
    }
    gl_take_pending_scale();
}

void show_new_frame(const Moment& moment, int source_width, int source_height,
                    const PixelRect& target, bool of_vram, bool blends = false,
                    bool is_new = true) {
    present.picture = target;
    psx_video_telemetry_compose(PRESENTER_OPENGL, uint32_t(gl_state.scale), uint32_t(source_width),
                                uint32_t(source_height), uint32_t(present.frame.width),
                                uint32_t(present.frame.height), uint32_t(target.x1 + 1 - target.x0),
                                uint32_t(target.y1 + 1 - target.y0));
    show_frame(moment, of_vram, blends, is_new);
}

void note_in_timeline(int kind, int x, int y) {
    if (!rt_on_render_thread()) {  // it keeps the emulation's time
        gpu_timeline_note(kind, GPU_PRESENT_VRAM, uint32_t(x | y << 16));
    }
}

void present_vram(int x, int y, int width, int height, bool smooth, bool force_4_3,
                  const Moment& moment) {
    hw_vram_settle();

    const bool is_new = hw.unshown.touches({x, y, x + width - 1, y + height - 1});
    HwMoment now = moment;
    now.wanted |= gl_post_effects_move() || gl_renderer_interpolation_owns_cadence();
    if (!hw_must_present(x, y, width, height, now)) {
        note_in_timeline(GPU_TIMELINE_PRESENT_SKIP, x, y);
        return;
    }

    // A display that a game shakes or scrolls may run over VRAM's edge.
    const PixelRect source = {x, y, x + width - 1, y + height - 1};
    const bool wraps = !WHOLE_VRAM.contains(source) && gl_gather_rect(x, y, width, height);
    const GlSurface& from = wraps ? gl_state.scratch : gl_state.picture;
    const PixelRect target = fit_display(force_4_3);
    const float s = float(gl_state.scale);
    begin_frame();
    draw_bezel(target);
    gl_draw_quad({.texture = from.texture,
                  .texture_width = float(from.width),
                  .texture_height = float(from.height),
                  .x = wraps ? 0 : float(x) * s,
                  .y = wraps ? 0 : float(y) * s,
                  .width = float(width) * s,
                  .height = float(height) * s,
                  .target = target,
                  .smooth = smooth,
                  .scanlines = float(height)});
    const int scale = gl_state.scale;
    gl_post_effects_run(
        present.frame, target,
        wraps ? PixelRect{0, 0, width * scale - 1, height * scale - 1} : gl_in_picture(source),
        false);
    note_in_timeline(GPU_TIMELINE_PRESENT, x, y);
    show_new_frame(moment, width, height, target, true, true, is_new);
}

void present_recorded(VramPicture picture, Moment* moment) {
    const std::unique_ptr<Moment> owned(moment);
    if (follow_window(*owned)) {
        present_vram(picture.x, picture.y, picture.width, picture.height, picture.smooth,
                     picture.framed_43, *owned);
    }
}

void show_vram(const VramPicture& picture) {
    if (!hw_thread_draws()) {
        gl_renderer_present_vram(picture.x, picture.y, picture.width, picture.height,
                                 picture.smooth, picture.framed_43);
        return;
    }
    auto* moment = new Moment(this_moment());
    moment->copies = gl_take_messages(fit_display(moment->width, moment->height));
    rt_record<present_recorded>(picture, moment);
}

}  // namespace

void gl_renderer_present_vram(int x, int y, int width, int height, int linear, int force_4_3) {
    if (Moment moment; begin_now(&moment)) {
        present_vram(x, y, width, height, linear != 0, force_4_3 != 0, moment);
    }
}

bool gl_renderer_present_wide_fbo(int x, int y, int height, int linear) {
    Moment moment;
    const HwWidePicture wide = begin_now(&moment) ? hw_wide_picture(x) : HwWidePicture();
    if (!wide.surface) {
        return false;
    }
    const GlSurface& from = gl_wide_surface(wide.surface);
    const PixelRect target = fit_display(false);
    const float s = float(gl_state.scale);
    begin_frame();
    draw_bezel(target);
    gl_draw_quad({.texture = from.texture,
                  .texture_width = float(from.width),
                  .texture_height = float(from.height),
                  .x = 0,
                  .y = float(y) * s,
                  .width = float(wide.width) * s,
                  .height = float(height) * s,
                  .target = target,
                  .smooth = linear != 0,
                  .scanlines = float(height)});
    const int console = wide.width - 2 * wide.margin;
    const PixelRect middle = {x, y, x + console - 1, y + height - 1};
    const bool is_new = hw.unshown.touches(middle);
    hw.unshown.remove(middle);
    gl_post_effects_run(present.frame, target, gl_in_picture(middle), false);
    note_in_timeline(GPU_TIMELINE_PRESENT, x, y);
    show_new_frame(moment, wide.width, height, target, false, true, is_new);
    return true;
}

void gl_renderer_present(const uint32_t* pixels, int width, int height, int linear, int force_4_3,
                         int active_width, const GpuFmvRequest* movie) {
    Moment moment;
    if (width <= 0 || height <= 0 || !begin_now(&moment)) {
        return;
    }
    GpuFmvFrame better;
    const bool has_better =
        movie && gpu_fmv_hd_lookup(pixels, width, height, active_width, movie, &better);
    if (has_better) {
        load_image(better.pixels, better.width, better.height, GL_RGBA);
    } else {
        load_image(pixels, width, height, GL_BGRA);
    }
    const GlSurface& image = present.image;

    PixelRect target = fit_display(force_4_3);
    if (height < FEWEST_FULL_LINES) {  // a film with bars above and below
        const int full = target.y1 + 1 - target.y0;
        const int shown = std::max(full * height / CONSOLE_LINES, 1);
        target.y0 += (full - shown) / 2;
        target.y1 = target.y0 + shown - 1;
    }
    int shown_width = width;
    if (active_width > 0 && active_width < width) {
        const int full = target.x1 + 1 - target.x0;
        shown_width = active_width;
        target.x1 = target.x0 + std::max(full * active_width / width, 1) - 1;
    }
    const GlFilmFilter filter = gl_picture_options.film_filter;
    begin_frame();
    draw_bezel(target);
    gl_draw_quad(
        {.texture = image.texture,
         .texture_width = float(image.width),
         .texture_height = float(image.height),
         .x = 0,
         .y = 0,
         .width = has_better ? float(image.width) : float(shown_width),
         .height = float(image.height),
         .target = target,
         .smooth = has_better || (linear && filter != FILM_NEAREST),
         .film_filter = has_better ? FILM_BILINEAR : filter,
         .smooth_chroma = !has_better && present.film && gl_picture_options.film_chroma_smoothing,
         .scanlines = float(height)});
    show_new_frame(moment, shown_width, height, target, false);
}

void gl_renderer_present_blank() {
    if (Moment moment; begin_now(&moment)) {
        begin_frame();
        show_new_frame(moment, 0, 0, {0, 0, present.frame.width - 1, present.frame.height - 1},
                       false);
    }
}

int gl_renderer_present_hold_last() {
    Moment moment;
    if (!begin_now(&moment) || !present.has_frame) {
        return 0;
    }
    show_frame(moment, false);  // what lies over it now must go when the game goes on
    return 1;
}

void gl_renderer_invalidate_present() {
    hw_take_back("invalidate_present");
    gpu_fmv_hd_reset_tracking();
    hw_forget_presented();
}

int gl_renderer_set_bezel(const unsigned char* rgba, int width, int height) {
    if (!gl_state.context) {
        return !rgba;
    }
    hw_take_back("bezel");
    gl_delete_surface(present.bezel);
    if (rgba && width > 0 && height > 0) {
        present.bezel = {gl_make_texture(GL_RGBA8, width, height, GL_RGBA, GL_UNSIGNED_BYTE, rgba),
                         0, width, height};
    }
    gl_renderer_invalidate_present();
    return 1;
}

void gl_present_end() {
    gl_interpolation_end();
    gpu_fmv_hd_shutdown();
    present = {};
    gl_show_end();
}

const Presenter GL_PRESENTER = {
    .name = "opengl",
    .show_vram =
        [](const VramPicture& p) {
            if (p.wide) {
                return gl_renderer_present_wide_fbo(p.x, p.y, p.height, p.smooth);
            }
            show_vram(p);
            return true;
        },
    .show_staged =
        [](const StagedPicture& p) {
            present.film = p.depth24;
            gl_renderer_present(p.pixels, p.width, p.height, g_settings.video.antialiasing,
                                p.framed_43, 0, p.film);
        },
    .show_blank = gl_renderer_present_blank,
    .show_again =
        [] {
            if (!gl_renderer_present_hold_last()) {
                gl_renderer_present_blank();
            }
        },
    .forget = gl_renderer_invalidate_present,
    .fetch_vram = hw_fetch_vram,
    .restage_vram = hw_restage_vram,
    .set_swap_interval = [](int interval) { gl_renderer_set_swap_interval(interval); },
    .takes_screenshots = true,
    .makes_frames_between = true,
    .close = gl_renderer_shutdown,
};
