#include "render/gl/gl_present_ring.h"

#include <SDL3/SDL.h>

#include <algorithm>

#include "core/time/frame_count.h"
#include "debug/hooks.h"
#include "render/gl/gl_state.h"
#include "render/hw_operations.h"
#include "support/environment.h"
#include "support/record_ring.h"

namespace {

RecordRing<GlPresentRecord, 4096> records;

void read_middle(const GlSurface& surface, const PixelRect& part, uint8_t* colour) {
    uint8_t pixel[4];
    gl.BindFramebuffer(GL_READ_FRAMEBUFFER, surface.framebuffer);
    gl.ReadPixels((part.x0 + part.x1 + 1) / 2, (part.y0 + part.y1 + 1) / 2, 1, 1, GL_RGBA,
                  GL_UNSIGNED_BYTE, pixel);
    std::copy_n(pixel, 3, colour);
}

void probe(GlPresentRecord& record, const GlSurface& frame) {
    record.error = gl.GetError();
    read_middle(frame, record.target, record.shown);
    record.has_stored = record.kind == GL_PRESENTED_VRAM;
    if (record.has_stored) {
        read_middle(gl_state.picture.color, gl_in_picture(record.source), record.stored);
    }
}

}  // namespace

void gl_note_present(GlPresentKind kind, const GlSurface& frame, const PixelRect& source,
                     const PixelRect& target) {
    if (!g_debug_server_running) {
        return;
    }
    GlPresentRecord record = {.frame = uint32_t(s_frame_count),
                              .milliseconds = SDL_GetTicks(),
                              .kind = kind,
                              .source = source,
                              .target = target,
                              .error = 0,
                              .shown = {},
                              .stored = {},
                              .has_stored = false};
    static const bool probes = environment_switch("PSX_GL_PRESENT_PROBE").value_or(false);
    if (probes) {
        probe(record, frame);
    }
    records.add(record);
}

uint64_t gl_renderer_pres_total() {
    hw_take_back("pres_total");
    return records.total();
}

int gl_renderer_pres_get(uint64_t index, GlPresentRecord* record) {
    hw_take_back("pres_get");
    return records.get(index, record);
}
