#include "render/gl/gl_film.h"

#include <algorithm>

#include "gpu/gpu_ports.h"
#include "gpu/scanout.h"
#include "render/gl/gl_batch.h"
#include "render/gl/gl_present.h"
#include "render/gl/gl_vram.h"

namespace {

constexpr PixelRect NOWHERE = {VRAM_WIDTH, VRAM_HEIGHT, -1, -1};
constexpr int LARGEST_TEXTURE = 256;  // what is larger may be a frame

// The part of VRAM that held frames of the film.
PixelRect band = NOWHERE;

// The displayed part of VRAM. A pixel of 24 bits takes one and a half of 16.
PixelRect displayed() {
    GpuDisplayInfo display;
    gpu_get_display_info(&display);
    const int x = int(display.display_x) & (VRAM_WIDTH - 1);
    const int y = int(display.display_y) & (VRAM_HEIGHT - 1);
    const int width = std::max((int(display.width) * 3 + 1) / 2, 8);
    return {x, y, x + width - 1, y + std::max(display.height, 1) - 1};
}

void grow_band() {
    const PixelRect area = displayed().within(WHOLE_VRAM);
    band = {std::min(band.x0, area.x0), std::min(band.y0, area.y0), std::max(band.x1, area.x1),
            std::max(band.y1, area.y1)};
}

// Read as 15-bit pixels the last frame would be noise: the game finds black instead.
void clear_band() {
    gl_batch_flush();
    gl_draw_into(gl_state.picture);
    gl_clip(gl_in_picture(band));
    gl.ClearColor(0, 0, 0, 0);
    gl.Clear(GL_COLOR_BUFFER_BIT);
    gl_vram_note_drawn(band, true);
    band = NOWHERE;
}

}  // namespace

void gl_film_follow_display() {
    const bool film = gpu_display_is_depth24() != 0;
    if (film == gl_state.film || !gl_state.context) {
        return;
    }
    if (film) {
        gl_vram_flush_uploads();
        gl_vram_read_back();
        gl_state.film = true;
        return;
    }
    gl_state.film = false;
    if (!band.empty()) {
        clear_band();
    }
    gpu_depth24_upload_span_reset();
    gl_renderer_invalidate_present();
}

bool gl_film_takes_upload(int x, int y, int w, int h) {
    if (!gl_state.film || (w <= LARGEST_TEXTURE && h <= LARGEST_TEXTURE)) {
        return false;
    }
    const PixelRect shown = displayed();
    if (!shown.overlaps({x, y, x + w - 1, y + h - 1})) {
        return false;
    }
    const int width = shown.x1 + 1 - shown.x0, height = shown.y1 + 1 - shown.y0;
    const bool other_shape = h < height - 8 || h > height + 16 || w < width * 3 / 4;
    if (other_shape && w * h < width * height / 2) {
        return false;
    }
    const bool everything = w >= VRAM_WIDTH && h >= VRAM_HEIGHT;
    if (everything) {
        band = NOWHERE;
    }
    grow_band();
    return !everything;
}

void gl_film_restart() {
    band = NOWHERE;
    gl_state.film = gpu_display_is_depth24() != 0;
    if (gl_state.film) {
        grow_band();
    }
}
