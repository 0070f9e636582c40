#include "debug/gpu_timeline.h"

#include <iterator>

#include "core/time/cycles.h"
#include "core/time/frame_count.h"
#include "debug/hooks.h"

namespace {

struct {
    GpuTimeline ring;
    bool frozen;
} s;

}  // namespace

void gpu_timeline_note(int kind, uint32_t first, uint32_t second) {
    if (!s.frozen) {
        s.ring.add({psx_cycle_count, uint32_t(s_frame_count), first, second, uint8_t(kind)});
    }
}

void gpu_timeline_set_frozen(int on) {
    s.frozen = on != 0;
}

const GpuTimeline& gpu_timeline_get() {
    return s.ring;
}

const char* gpu_timeline_kind_name(int kind) {
    static constexpr const char* NAMES[] = {
        "?",      "vblank",  "disp_start",   "draw_area",    "ll_start",
        "ll_end", "present", "present_skip", "disp_capture", "fill"};
    return NAMES[kind > 0 && kind < int(std::size(NAMES)) ? kind : 0];
}
