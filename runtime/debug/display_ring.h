// What was shown at the end of the last 64 frames, as it lay in VRAM: for looking back at a
// flicker. The debug server starts the ring when the software renderer draws, since its VRAM costs
// nothing to read; otherwise it starts with the first question about it. The rest of VRAM is kept
// from the first time that somebody wants it. PSX_DISPLAY_RING=0 keeps all of it off. Emulation
// thread only.
#pragma once

#include <cstdint>

#include "gpu/gpu_ports.h"

inline constexpr int DISPLAYS_KEPT = 64;

struct DisplayRecord {
    uint32_t frame;
    bool valid;
    bool whole;  // all of VRAM, not only what was shown
    GpuDisplayInfo display;
    const uint16_t* vram;  // 1024 x 512
};

void display_ring_start();
bool display_ring_keep_all();  // of VRAM, from now on; false: it was kept already
bool display_ring_started();
void display_ring_freeze(bool frozen);

const DisplayRecord* display_ring_get(uint32_t frame);  // null: not kept

struct DisplayRingSpan {
    int valid;
    uint32_t oldest, newest;  // frames
};
DisplayRingSpan display_ring_span();

void fetch_vram();  // the copy in RAM, gpu_get_vram(), is whole after this
