#include "frontend/picture/video_timing.h"

#include "core/cpu/interrupts.h"
#include "core/time/root_counters.h"

namespace {

struct Standard {
    uint32_t vblank_cycles, hblank_cycles, lines;
};
constexpr Standard NTSC = {PSX_VBLANK_CYCLES_NTSC, 2146, 263};
constexpr Standard PAL = {PSX_VBLANK_CYCLES_PAL, 2157, 314};

bool is_pal = false;
uint32_t generation = 0;

}  // namespace

uint32_t g_psx_lines_per_frame = NTSC.lines;

int psx_video_timing_set_pal(int pal) {
    if (is_pal == (pal != 0)) {
        return 0;
    }
    is_pal = pal != 0;
    ++generation;
    const Standard& standard = is_pal ? PAL : NTSC;
    g_psx_vblank_cycles = standard.vblank_cycles;
    g_psx_hblank_cycles = standard.hblank_cycles;
    g_psx_lines_per_frame = standard.lines;
    return 1;
}

int psx_video_timing_is_pal() {
    return is_pal;
}
uint32_t psx_video_timing_generation() {
    return generation;
}
