// Guest address ranges as the user writes them: "0x80010000,0x80020000; 0x1F801800,0x1F801804".
// Any thread.
#pragma once

#include <stdint.h>

#include "support/c_linkage.h"

typedef struct TraceRange {
    uint32_t start, end;  // physical; the end is not part of it
} TraceRange;

PSX_C_BEGIN

// Returns how many there are; -1 for a text that cannot be read, -2 for more than `capacity`.
int psx_debug_parse_trace_ranges(const char* text, TraceRange* ranges, int capacity);

PSX_C_END
