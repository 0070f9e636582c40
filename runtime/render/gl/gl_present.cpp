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
#include "render/gl/gl_context.h"
#include "render/gl/gl_device.h"
#include "render/gl/gl_post_effects.h"
#include "render/gl/gl_quad.h"
#include "render/gl/gl_scale_change.h"
#include "render/gl/gl_settings.h"
#include "render/gl/gl_show.h"
#include "render/hw_operations.h"
#include "render/hw_vram.h"
#include "settings/settings.h"
#include "state/rewind.h"
#include "textures/movie_frames.h"

namespace {

constexpr int CONSOLE_LINES = 240, FEWEST_FULL_LINES = 192;
constexpr int PRESENTS_AFTER_A_CHANGE = 8;  // drawn in any case

struct Present {
    GlSurface frame;
    bool has_frame = false;
    PixelRect picture = {};  // where in it the game's picture is

    // What `frame` shows, when that came from VRAM.
    bool from_vram = false;
    PixelRect shown = {};
    uint32_t messages = 0;                 // the generation of those that lie over it
    int forced = PRESENTS_AFTER_A_CHANGE;  // presents that are drawn even if nothing changed

    // For the probe: since its last question, and where it stood then.
    uint64_t skipped = 0, presented = 0, changes_before = 0;

    // Textures alone: the last picture that the CPU made, and the one around the game's.
    GlSurface image, bezel;
    bool film = false;
} present;

// ---- Places in the window -------------------------------------------------------------------

// The largest rectangle of this shape in the middle of the window.
PixelRect fit(int window_width, int window_height, int aspect_width, int aspect_height) {
    int width = window_width, height = window_width * aspect_height / aspect_width;
    if (height > window_height) {
        height = window_height;
        width = window_height * aspect_width / aspect_height;
    }
    const int x = (window_width - width) / 2, y = (window_height - height) / 2;
    return {x, y, x + width - 1, y + height - 1};
}

PixelRect fit_display(int window_width, int window_height) {
    return fit(window_width, window_height, gl_picture_options.aspect_width,
               gl_picture_options.aspect_height);
}

PixelRect fit_display(bool force_4_3) {
    const GlSurface& frame = present.frame;
    return force_4_3 ? fit(frame.width, frame.height, 4, 3)
                     : fit_display(frame.width, frame.height);
}

// ---- The program around a present -----------------------------------------------------------

// What it is like when a present is asked for. The render thread draws it a little later.
struct Moment {
    int width = 0, height = 0;  // of the window
    uint32_t messages = 0;      // generation of those that lie over the picture
    // Something besides the game's picture wants to be seen, or the swap itself sets the pace.
    bool wanted = false;
    std::optional<GlMessages> copies;  // for the render thread
};

Moment this_moment() {
    Moment moment;
    SDL_GetWindowSizeInPixels(gl_state.window, &moment.width, &moment.height);
    moment.messages = host_osd_generation();
    moment.wanted = psx_rewind_needs_present() || psx_savestate_menu_needs_present() ||
                    psx_host_overlay_has_draw() || psx_host_ui_capture_active() ||
                    psx_present_vsync_owns_cadence();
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
    present.from_vram = false;
    if (gl_grow_surface(present.frame, width, height) && present.has_frame) {
        const PixelRect to = present.picture = fit(width, height, from.width(), from.height());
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

void show_frame(const Moment& moment) {
    present.has_frame = true;
    present.messages = moment.messages;
    present.forced -= present.forced > 0;
    ++present.presented;
    gl_show(present.frame, fit_display(false), moment.copies ? &*moment.copies : nullptr);
    gl_take_pending_scale();
}

void show_new_frame(const Moment& moment, int source_width, int source_height,
                    const PixelRect& target) {
    present.picture = target;
    psx_video_telemetry_compose(PRESENTER_OPENGL, uint32_t(gl_state.scale), uint32_t(source_width),
                                uint32_t(source_height), uint32_t(present.frame.width),
                                uint32_t(present.frame.height), uint32_t(target.x1 + 1 - target.x0),
                                uint32_t(target.y1 + 1 - target.y0));
    show_frame(moment);
}

bool must_present(const Moment& moment) {
    return present.forced > 0 || present.messages != moment.messages || moment.wanted ||
           gl_post_effects_move();
}

void note_in_timeline(int kind, int x, int y) {
    if (!rt_on_render_thread()) {  // it keeps the emulation's time
        gpu_timeline_note(kind, GPU_PRESENT_VRAM, uint32_t(x | y << 16));
    }
}

void present_vram(int x, int y, int width, int height, bool smooth, bool force_4_3,
                  const Moment& moment) {
    hw_vram_settle();

    const PixelRect source = {x, y, x + width - 1, y + height - 1};
    bool changed = source != present.shown;
    for_each_wrapped_piece(x, y, width, height, [&changed](const PixelRect& piece, int, int) {
        changed |= hw.unshown.touches(piece);
        hw.unshown.remove(piece);
    });
    if (present.from_vram && !changed && !must_present(moment)) {
        ++present.skipped;
        note_in_timeline(GPU_TIMELINE_PRESENT_SKIP, x, y);
        return;
    }
    present.from_vram = true;
    present.shown = source;

    // A display that a game shakes or scrolls may run over VRAM's edge.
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
    show_new_frame(moment, width, height, target);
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

// There are no native-wide pictures yet.
bool gl_renderer_present_wide_fbo(int, int, int, int) {
    return false;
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
    present.from_vram = false;
    show_new_frame(moment, shown_width, height, target);
}

void gl_renderer_present_blank() {
    if (Moment moment; begin_now(&moment)) {
        begin_frame();
        present.from_vram = false;
        show_new_frame(moment, 0, 0, {0, 0, present.frame.width - 1, present.frame.height - 1});
    }
}

int gl_renderer_present_hold_last() {
    Moment moment;
    if (!begin_now(&moment) || !present.has_frame) {
        return 0;
    }
    present.from_vram = false;  // what lies over it now must go when the game goes on
    show_frame(moment);
    return 1;
}

void gl_renderer_invalidate_present() {
    hw_take_back("invalidate_present");
    gpu_fmv_hd_reset_tracking();
    present.from_vram = false;
    present.forced = PRESENTS_AFTER_A_CHANGE;
}

void gl_renderer_present_probe_take(uint64_t* skipped, uint64_t* presented, uint64_t* changes,
                                    int* forced) {
    hw_take_back("present_probe");
    *skipped = std::exchange(present.skipped, 0);
    *presented = std::exchange(present.presented, 0);
    *changes = hw.changes - std::exchange(present.changes_before, hw.changes);
    *forced = present.forced;
}

int gl_renderer_present_rect_dirty(int x, int y, int width, int height) {
    hw_take_back("present_rect_dirty");
    return hw.unshown.touches({x, y, x + width - 1, y + height - 1});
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
