// The last 32768 events of GPU and display with their guest time. gpu_timeline_note in
// debug/hooks.h adds them. Emulation thread only.
#pragma once

#include <stdint.h>

#include "support/c_linkage.h"

typedef struct GpuTimelineEvent {
    uint64_t cycle;
    uint32_t frame;
    uint32_t first, second;  // depend on the kind
    uint8_t kind;            // GPU_TIMELINE_...
} GpuTimelineEvent;

PSX_C_BEGIN

void gpu_timeline_set_frozen(int on);  // nothing is added while it is set
uint64_t gpu_timeline_total(void);

// 0 for events that are overwritten or not there yet.
int gpu_timeline_get(uint64_t index, GpuTimelineEvent* event);
const char* gpu_timeline_kind_name(int kind);

PSX_C_END
