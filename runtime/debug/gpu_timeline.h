// The last events of GPU and display with their guest time. gpu_timeline_note in
// debug/hooks.h adds them. Emulation thread only.
#pragma once

#include <cstdint>

#include "support/record_ring.h"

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
