// What the device trace of debug/hooks.h has recorded: interrupt requests, in the order in which
// the devices made them. Emulation thread only.
#pragma once

#include <cstdint>

#include "support/json_values.h"
#include "support/record_ring.h"

struct DeviceTraceEntry {
    uint64_t cycle;
    uint32_t frame;
    uint32_t line;   // IRQ_...
    uint32_t value;  // who asked

    void list_fields(uint64_t number, JsonObject& to) const;
};
using DeviceTraceRing = RecordRing<DeviceTraceEntry, 1 << 20>;

void device_trace_reset();
int device_trace_is_armed();
const DeviceTraceRing& device_trace_get();
const char* device_source_str(uint32_t line);
