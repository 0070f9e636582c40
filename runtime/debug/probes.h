// The guest's jumps to nowhere, for reports and the debug server. psx_unknown_dispatch_record in
// debug/hooks.h fills the log. Emulation thread only.
#pragma once

#include <stdint.h>

#include "support/c_linkage.h"

PSX_C_BEGIN

// A guest address that no host function answered to, with the registers of the jump.
typedef struct UnknownDispatch {
    uint64_t sequence;
    uint32_t address, physical;
    uint32_t ra, a0, a1;
    uint32_t frame;
} UnknownDispatch;

enum { UNKNOWN_DISPATCHES_KEPT = 65536, UNKNOWN_TARGETS_COUNTED = 1024 };

uint64_t crash_trace_unknown_seq_get(void);                  // ever recorded
UnknownDispatch crash_trace_unknown_get(uint64_t sequence);  // modulo the number kept
uint32_t crash_trace_unknown_unique_get(void);               // different targets, of those counted

PSX_C_END
