#include "render/gl/gl_vram.h"

#include <algorithm>
#include <vector>

#include "debug/hooks.h"
#include "gpu/gpu_registers.h"
#include "gpu/vram_dirty.h"
#include "gpu/wrapped_rect.h"
#include "render/gl/gl_batch.h"
#include "render/gl/gl_diagnostics.h"

int g_gl_pending_uploads;

namespace {

// Pixels that only RAM has yet. What is written piece by piece becomes one rectangle.
constexpr int MOST_UPLOADS = 16;
PixelRect uploads[MOST_UPLOADS];
GlUploadCounts counts;

void note_changed(const PixelRect& area) {
    gl_state.unshown.add(area);
    ++gl_state.changes;
}

// Joins two rectangles when nothing else lies in what they cover together.
bool join(PixelRect& a, const PixelRect& b) {
    const bool same_rows = a.y0 == b.y0 && a.y1 == b.y1 && b.x0 <= a.x1 + 1 && a.x0 <= b.x1 + 1;
    const bool same_columns = a.x0 == b.x0 && a.x1 == b.x1 && b.y0 <= a.y1 + 1 && a.y0 <= b.y1 + 1;
    if (!same_rows && !same_columns && !a.contains(b) && !b.contains(a)) {
        return false;
    }
    a = {std::min(a.x0, b.x0), std::min(a.y0, b.y0), std::max(a.x1, b.x1), std::max(a.y1, b.y1)};
    return true;
}

void queue(PixelRect area) {
    for (int i = 0; i < g_gl_pending_uploads;) {
        if (join(area, uploads[i])) {  // and what it has become may meet others
            uploads[i] = uploads[--g_gl_pending_uploads];
            i = 0;
        } else {
            ++i;
        }
    }
    if (g_gl_pending_uploads == MOST_UPLOADS) {
        gl_vram_flush_uploads_now();
    }
    uploads[g_gl_pending_uploads++] = area;
}

uint16_t* pixels_at(const PixelRect& area) {
    return gpu_get_vram() + area.y0 * VRAM_WIDTH + area.x0;
}

// The part of an unfinished upload that has arrived stands in RAM, and nowhere else yet.
class ReceivedPixels {
  public:
    ReceivedPixels() {
        for_each([this](uint16_t& pixel) { pixels_.push_back(pixel); });
    }
    void put_back() {
        size_t i = 0;
        for_each([&](uint16_t& pixel) { pixel = pixels_[i++]; });
    }

  private:
    template <typename Visit>
    void for_each(Visit&& visit) {
        if (gpu.gp0_state != GP0_UPLOAD) {
            return;
        }
        GpuStream at = gpu.vram_write;
        at.column = at.row = 0;
        while (at.row != gpu.vram_write.row || at.column != gpu.vram_write.column) {
            visit(gpu_get_vram()[at.pixel_y() * VRAM_WIDTH + at.pixel_x()]);
            at.advance();
        }
    }

    std::vector<uint16_t> pixels_;
};

}  // namespace

// --- Up to the card -----------------------------------------------------------------------------

void gl_vram_queue_upload(int x, int y, int w, int h) {
    if (gl_state.context) {
        for_each_wrapped_piece(x, y, w, h, [](const PixelRect& piece, int, int) { queue(piece); });
    }
}

void gl_vram_drop_uploads() {
    g_gl_pending_uploads = 0;
}

void gl_vram_flush_uploads_now() {
    gl_batch_flush();  // what was drawn before the upload
    const int count = g_gl_pending_uploads;
    g_gl_pending_uploads = 0;

    const uint64_t start = host_span_begin();
    gl_use_texture(0, gl_state.vram.texture);
    gl.PixelStorei(GL_UNPACK_ALIGNMENT, 2);
    gl.PixelStorei(GL_UNPACK_ROW_LENGTH, VRAM_WIDTH);
    for (int i = 0; i < count; ++i) {
        const PixelRect& area = uploads[i];
        gl.TexSubImage2D(GL_TEXTURE_2D, 0, area.x0, area.y0, area.x1 + 1 - area.x0,
                         area.y1 + 1 - area.y0, GL_RED_INTEGER, GL_UNSIGNED_SHORT, pixels_at(area));
    }
    gl.PixelStorei(GL_UNPACK_ROW_LENGTH, 0);
    gl.PixelStorei(GL_UNPACK_ALIGNMENT, 4);
    const uint64_t sent = host_span_begin();

    gl_draw_into(gl_state.picture);
    for (int i = 0; i < count; ++i) {
        gl_clip(gl_in_picture(uploads[i]));
        gl_draw_whole(gl_state.programs.upload);
        gl_state.unstenciled.add(uploads[i]);
        note_changed(uploads[i]);
        counts.pixels += uint64_t(uploads[i].x1 + 1 - uploads[i].x0) *
                         uint64_t(uploads[i].y1 + 1 - uploads[i].y0);
    }
    ++counts.flushes;
    counts.rectangles += uint64_t(count);
    counts.transfer_us += sent - start;
    counts.draw_us += host_span_begin() - sent;
}

void gl_renderer_runtime_diag(GlUploadCounts* out) {
    *out = counts;
}

// --- Down from the picture ----------------------------------------------------------------------

void gl_vram_note_drawn(const PixelRect& area, bool mask_unknown) {
    gl_state.unpacked.add(area);
    note_changed(area);
    if (!gl_state.ram_is_right()) {
        gl_state.unread.add(area);
    }
    if (mask_unknown) {
        gl_state.unstenciled.add(area);
    }
}

void gl_vram_prepare_reading(const PixelRect& area) {
    const PixelRect wrapped = {area.x0 - VRAM_WIDTH, area.y0, area.x1 - VRAM_WIDTH, area.y1};
    if (gl_state.unpacked.touches(area) || gl_state.unpacked.touches(wrapped)) {
        gl_batch_flush();
        gl_vram_pack();
    }
}

void gl_vram_pack() {
    const PixelRect area = gl_state.unpacked.bounds();
    if (area.empty()) {
        return;
    }
    gl_state.unpacked.clear();
    gl_draw_into(gl_state.vram);
    gl_clip(area);
    gl_use_texture(0, gl_state.picture.texture);
    gl_draw_whole(gl_state.programs.pack);
}

void gl_vram_read_back() {
    const PixelRect area = gl_state.unread.bounds();
    if (area.empty()) {
        return;
    }
    gl_state.unread.clear();
    if (gl_state.ram_is_right()) {
        return;
    }
    gl_batch_flush();
    gl_vram_flush_uploads();
    gl_vram_pack();
    ReceivedPixels received;
    gl.BindFramebuffer(GL_FRAMEBUFFER, gl_state.vram.framebuffer);
    gl.PixelStorei(GL_PACK_ALIGNMENT, 2);
    gl.PixelStorei(GL_PACK_ROW_LENGTH, VRAM_WIDTH);
    gl.ReadPixels(area.x0, area.y0, area.x1 + 1 - area.x0, area.y1 + 1 - area.y0, GL_RED_INTEGER,
                  GL_UNSIGNED_SHORT, pixels_at(area));
    gl.PixelStorei(GL_PACK_ROW_LENGTH, 0);
    gl.PixelStorei(GL_PACK_ALIGNMENT, 4);
    received.put_back();
    gpu_vram_dirty_mark_rows(area.y0, area.y1 + 1 - area.y0);
}
