#include "debug/display_ring.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "core/time/frame_count.h"
#include "debug/hooks.h"
#include "gpu/presenter.h"
#include "support/environment.h"

int g_display_ring_armed = 0;

namespace {

struct {
    DisplayRecord records[DISPLAYS_KEPT];
    uint16_t* vram;
    bool frozen;
    bool keeps_all;
} s;

void copy_shown(const GpuDisplayInfo& display, const uint16_t* from, uint16_t* to) {
    const uint32_t pixels = display.depth24 ? display.width * 3 / 2 + 1 : display.width;
    const uint32_t until_edge = std::min(pixels, VRAM_WIDTH - display.display_x);
    for (int row = 0; row < display.height; row++) {
        const size_t start = (display.display_y + uint32_t(row)) % VRAM_HEIGHT * VRAM_WIDTH;
        std::copy_n(from + start + display.display_x, until_edge, to + start + display.display_x);
        std::copy_n(from + start, pixels - until_edge, to + start);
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

void display_ring_keep_all() {
    s.keeps_all = true;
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
    fetch_vram();
    uint16_t* vram = s.vram + size_t(frame % DISPLAYS_KEPT) * VRAM_WIDTH * VRAM_HEIGHT;
    if (s.keeps_all) {
        std::memcpy(vram, gpu_get_vram(), VRAM_BYTES);
    } else {
        copy_shown(record.display, gpu_get_vram(), vram);
    }
    record.whole = s.keeps_all;
    record.vram = vram;
}

void fetch_vram() {
    presenter().fetch_vram();
}

const DisplayRecord* display_ring_get(uint32_t frame) {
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
