#include "render/gl/gl_eyes.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <string>
#include <vector>

#include "core/cpu/interrupts.h"
#include "core/time/cycles.h"
#include "core/time/frozen_time.h"
#include "enhance/openxr.h"
#include "enhance/stereo_pairs.h"
#include "render/gl/gl_backend.h"
#include "render/gl/gl_headset.h"
#include "render/gl/gl_passes.h"
#include "render/gl/gl_show.h"
#include "render/hw_operations.h"
#include "render/hw_present.h"
#include "render/hw_vram.h"
#include "render/pass_hooks.h"
#include "support/image_file.h"

struct GlEyePair {
    GlCanvas eyes[2];
    PixelRect area = {0, 0, -1, -1};
    uint32_t staged = 0;  // a bit for each eye
    uint64_t pair_id = 0, guest_cycle = 0;
    int32_t views[2][3] = {};
};

namespace {

constexpr int MOST_DUMPED = 100;
constexpr uint64_t MOST_BYTES = uint64_t(1) << 28;

struct {
    GlEyePair pairs[2];
    int published = 0;
    bool is_published = false;
    uint32_t mode = EYES_OFF;
    uint64_t presents = 0;

    std::string dump_folder;
    int dumps_left = 0;
    std::vector<GlEyesRecord> records;
} s;

GlEyePair& staging() {
    return s.pairs[s.is_published ? 1 - s.published : s.published];
}
const GlEyePair& published() {
    return s.pairs[s.published];
}

void dump(const GlEyePair& pair) {
    const int width = pair.eyes[0].color.width, height = pair.eyes[0].color.height;
    const std::vector<uint8_t> left = gl_read_rgb(pair.eyes[0].color),
                               right = gl_read_rgb(pair.eyes[1].color);
    std::vector<uint8_t> both;
    both.reserve(2 * left.size());
    const size_t row = size_t(width) * 3;
    for (size_t at = 0; at < left.size(); at += row) {
        for (const std::vector<uint8_t>* eye : {&left, &right}) {
            both.insert(both.end(), eye->begin() + ptrdiff_t(at),
                        eye->begin() + ptrdiff_t(at + row));
        }
    }
    const auto write = [&](const char* name, const std::vector<uint8_t>& pixels, int columns) {
        char file[40];
        std::snprintf(file, sizeof file, "/p%06llu_%s.png", (unsigned long long)pair.pair_id, name);
        write_png(s.dump_folder + file, pixels.data(), uint32_t(columns), uint32_t(height), 3);
    };
    write("left", left, width);
    write("right", right, width);
    write("sbs", both, 2 * width);

    GlEyesRecord record = {pair.pair_id, pair.guest_cycle, uint32_t(width), uint32_t(height), {}};
    std::memcpy(record.views, pair.views, sizeof record.views);
    s.records.push_back(record);
    --s.dumps_left;
}

int change_mode(uint32_t mode) {
    hw_take_back("stereo_presentation");
    if (mode != s.mode) {
        s.mode = mode;
        hw.unshown.add(WHOLE_VRAM);
    }
    return 1;
}

}  // namespace

// ---- The pair being drawn ----

void gl_renderer_stereo_stage_reset() {
    staging().staged = 0;
}

bool gl_eye_capture(int eye, const PixelRect& area) {
    constexpr uint64_t BYTES_OF_BOTH = 16;  // twice, for each pixel
    GlEyePair& pair = staging();
    RenderPassGlDiag diag = {};
    const PixelRect part = gl_in_picture(area);
    if (eye < 0 || eye > 1 ||
        uint64_t(part.width()) * uint64_t(part.height()) * BYTES_OF_BOTH > MOST_BYTES ||
        !pass_make_surface(pair.eyes[eye], part.width(), part.height(), PASS_PICTURE, diag)) {
        return false;
    }
    gl_blit(gl_state.picture.color, part, pair.eyes[eye].color, gl_whole(pair.eyes[eye].color));
    pair.area = area;
    pair.staged |= 1u << eye;
    return true;
}

bool gl_renderer_stereo_publish(uint64_t pair_id, uint64_t guest_cycle, const int32_t views[2][3]) {
    GlEyePair& pair = staging();
    if (pair.staged != 3 || pair.eyes[0].color.width != pair.eyes[1].color.width ||
        pair.eyes[0].color.height != pair.eyes[1].color.height) {
        return false;
    }
    hw_take_back("stereo_publish");
    pair.pair_id = pair_id;
    pair.guest_cycle = guest_cycle;
    std::memcpy(pair.views, views, sizeof pair.views);
    s.published = int(&pair - s.pairs);
    s.is_published = true;
    hw.unshown.add(pair.area);
    if (s.dumps_left > 0) {
        dump(pair);
    }
    return true;
}

bool gl_renderer_stereo_stage_readback_pair(int width, int height, void* pixels) {
    constexpr int WIDEST = 1024, HIGHEST = 512;
    const GlEyePair& pair = staging();
    if (width < 1 || width > WIDEST || height < 1 || height > HIGHEST || !pixels ||
        pair.staged != 3) {
        return false;
    }
    hw_take_back("stereo_readback");
    GlSurface both;
    if (!gl_fit_surface(both, width, 2 * height)) {
        return false;
    }
    for (int eye = 0; eye < 2; ++eye) {
        const GlSurface& from = pair.eyes[eye].color;
        gl_blit(from, gl_whole(from), both, {0, eye * height, width - 1, (eye + 1) * height - 1});
    }
    gl.BindFramebuffer(GL_FRAMEBUFFER, both.framebuffer);
    gl.ReadPixels(0, 0, width, 2 * height, GL_RGBA, GL_UNSIGNED_BYTE, pixels);
    gl_delete_surface(both);
    return true;
}

// ---- Showing them ----

int gl_renderer_stereo_set_presentation(uint32_t mode) {
    return mode <= EYES_STEREO && change_mode(mode);
}

int gl_renderer_local_pair_set_presentation(int on) {
    if ((s.mode == EYES_LOCAL) != (on != 0)) {
        s.is_published = false;
        s.pairs[0].staged = s.pairs[1].staged = 0;
    }
    return change_mode(on ? EYES_LOCAL : EYES_OFF);
}

const GlEyePair* gl_eyes_for(int width, int height) {
    const GlEyePair& pair = published();
    const bool shown =
        s.mode != EYES_OFF && s.is_published && !g_psx_render_pass_active &&
        render_pass_stereo_pair_fresh(pair.guest_cycle, psx_cycle_count, g_psx_vblank_cycles) &&
        pair.area.width() == width && pair.area.height() == height &&
        pair.eyes[0].color.width == width * gl_state.scale &&
        gl_renderer_pass_unavailable(s.mode == EYES_LOCAL ? GL_PASS_LOCAL_PAIR : GL_PASS_STEREO) ==
            PASS_READY;
    return shown ? &pair : nullptr;
}

bool gl_eyes_are_players() {
    return s.mode == EYES_LOCAL;
}

static void draw_eye(const GlEyePair* pair, int eye, const PixelRect& target) {
    gl_draw_quad({.picture = pair->eyes[eye].color,
                  .target = target,
                  .scanlines = float(pair->area.height()),
                  .of_console = true});
}

PixelRect gl_eyes_draw(const GlEyePair* pair, int width, int height) {
    ++s.presents;
    const int only = gl_eyes_are_players() || !psx_openxr_session_active()
                         ? -1
                         : gl_headset_mirrored_eye(std::getenv("PSX_VR_DESKTOP_MIRROR"));
    if (only >= 0) {
        const GlSurface& eye = pair->eyes[only].color;
        const PixelRect target = hw_fit(width, height, eye.width, eye.height);
        draw_eye(pair, only, target);
        return target;
    }
    const GlPictureOptions& options = gl_picture_options;
    const PixelRect target = gl_eyes_are_players() ? hw_fit(width, height, 8, 3)
                                                   : hw_fit(width, height, 2 * options.aspect_width,
                                                            options.aspect_height);
    const int middle = target.x0 + target.width() / 2;
    draw_eye(pair, 0, {target.x0, target.y0, middle - 1, target.y1});
    draw_eye(pair, 1, {middle, target.y0, target.x1, target.y1});
    return target;
}

const GlSurface* gl_eyes_published(int eye) {
    return s.is_published ? &published().eyes[eye].color : nullptr;
}

// ---- Reports ----

GlEyesDiag gl_renderer_stereo_diag() {
    const GlEyePair& pair = published();
    return {pair.pair_id,      pair.guest_cycle,
            s.presents,        s.is_published,
            staging().staged,  s.mode,
            pair.area.width(), s.is_published ? pair.area.height() : 0};
}

void gl_renderer_stereo_dump_arm(const char* folder, int count) {
    s.records.clear();
    s.dump_folder = folder ? folder : "";
    s.dumps_left = s.dump_folder.empty() ? 0 : std::clamp(count, 0, MOST_DUMPED);
}

int gl_renderer_stereo_capture_records(GlEyesRecord* records, int most) {
    const int count = std::min(int(s.records.size()), most);
    std::copy_n(s.records.begin(), count, records);
    return count;
}

void gl_eyes_reset() {
    s.is_published = false;
    s.pairs[0].staged = s.pairs[1].staged = 0;
    s.mode = EYES_OFF;
    s.dumps_left = 0;
    s.records.clear();
    s.presents = 0;
}

void gl_eyes_end() {
    gl_eyes_reset();
    s.pairs[0] = s.pairs[1] = {};
}
