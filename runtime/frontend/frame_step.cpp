#include "frontend/frame_step.h"

// The step is not built yet: it only counts.

uint64_t s_frame_count = 0;

void sdl_vblank_present() {
    ++s_frame_count;
}
int psx_presentation_fast_forward() {
    return 0;
}
