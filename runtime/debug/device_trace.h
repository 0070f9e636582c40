// What the device trace of debug/hooks.h has recorded: interrupt requests, in the order in which
// the devices made them. Emulation thread only.
#pragma once

#include <stdint.h>

#include "support/c_linkage.h"

enum { DEVICE_RECORDS_KEPT = 1048576 };

typedef struct DeviceTraceEntry {
    uint64_t sequence, cycle;
    uint32_t frame;
    uint32_t line;   // IRQ_...
    uint32_t value;  // who asked
} DeviceTraceEntry;

PSX_C_BEGIN

void device_trace_reset(void);
int device_trace_is_armed(void);
uint64_t device_trace_total(void);
uint32_t device_trace_get(DeviceTraceEntry* entries, uint32_t max);  // the newest, oldest first
const char* device_source_str(uint32_t line);

PSX_C_END
