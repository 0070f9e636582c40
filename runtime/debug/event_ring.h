// What happened in the console lately, with its guest time: a ring of interrupt, DMA and scheduling
// events, and one of what the GPU and the display did. Devices record them through debug/hooks.h.
// Emulation thread only.
#pragma once

#include <cstdint>

#include "support/record_ring.h"

// ---- Interrupts, DMA and scheduling; detail and value are the device's to choose ----

void event_ring_install();  // before the first event
void event_ring_clear();

// All that are kept, as a JSON array. Null: event_ring.json in the working directory. Returns how
// many; -1 when the file cannot be written.
int event_ring_dump_file(const char* path);

// The newest `count` (0 or less: 256) as a JSON object. Returns its length.
int event_ring_dump_json(char* text, int size, int count);

// ---- GPU and display ----

struct GpuTimelineEvent {
    uint64_t cycle;
    uint32_t frame;
    uint32_t first, second;  // depend on the kind
    uint8_t kind;            // GPU_TIMELINE_...
};
using GpuTimeline = RecordRing<GpuTimelineEvent, 32768>;

void gpu_timeline_set_frozen(int on);  // nothing is added while it is set
const GpuTimeline& gpu_timeline_get();
const char* gpu_timeline_kind_name(int kind);
