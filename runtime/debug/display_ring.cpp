#include "debug/display_ring.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

#include "core/time/frame_count.h"
#include "debug/hooks.h"
#include "gpu/renderer.h"
#include "gpu/soft_threads.h"
#include "support/environment.h"

int g_display_ring_armed = 0;

namespace {

struct {
    DisplayRecord records[DISPLAYS_KEPT];
    uint16_t* vram;
    bool frozen;
    bool keeps_all;
} s;

// The software renderer's threads copy it themselves when it is drawn: waiting for them would cost
// the emulation more than all else that the debug server does.
void copy_vram(const GpuDisplayInfo& display, bool all, uint16_t* to) {
    fetch_vram();
    const int pixels = int(display.depth24 ? display.width * 3 / 2 + 1 : display.width);
    if (all) {
        soft_threads_copy_out(0, 0, VRAM_WIDTH, VRAM_HEIGHT, to);
    } else {
        soft_threads_copy_out(int(display.display_x), int(display.display_y), pixels,
                              display.height, to);
    }
}

}  // namespace

void display_ring_start() {
    static EnvSwitch allowed("PSX_DISPLAY_RING", EnvRule::ON_UNLESS_0);
    if (!allowed.on() || s.vram) {
        return;
    }
    s.vram = static_cast<uint16_t*>(std::calloc(DISPLAYS_KEPT, VRAM_BYTES));
    g_display_ring_armed = s.vram && !s.frozen;
}

bool display_ring_keep_all() {
    return !std::exchange(s.keeps_all, true);
}

bool display_ring_started() {
    return s.vram;
}

void display_ring_freeze(bool frozen) {
    s.frozen = frozen;
    g_display_ring_armed = s.vram && !frozen;
}

void display_ring_record() {
    const uint32_t frame = uint32_t(s_frame_count);
    DisplayRecord& record = s.records[frame % DISPLAYS_KEPT];
    record.frame = frame;
    gpu_get_display_info(&record.display);
    record.valid = !record.display.blanked && record.display.width && record.display.height > 0;
    if (!record.valid) {
        return;
    }
    gpu_timeline_note(GPU_TIMELINE_DISPLAY_CAPTURE, 0,
                      record.display.display_x | record.display.display_y << 16);
    uint16_t* vram = s.vram + size_t(frame % DISPLAYS_KEPT) * VRAM_WIDTH * VRAM_HEIGHT;
    copy_vram(record.display, s.keeps_all, vram);
    record.whole = s.keeps_all;
    record.vram = vram;
}

void fetch_vram() {
    presenter().fetch_vram();
}

const DisplayRecord* display_ring_get(uint32_t frame) {
    soft_threads_finish();
    const DisplayRecord& record = s.records[frame % DISPLAYS_KEPT];
    return record.valid && record.frame == frame ? &record : nullptr;
}

DisplayRingSpan display_ring_span() {
    DisplayRingSpan span = {};
    for (const DisplayRecord& record : s.records) {
        if (record.valid) {
            span.oldest = span.valid ? std::min(span.oldest, record.frame) : record.frame;
            span.newest = std::max(span.newest, record.frame);
            span.valid++;
        }
    }
    return span;
}
