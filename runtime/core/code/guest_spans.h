// Runs a piece of guest code from one address to another, and nothing beyond it: for extra render
// passes over the game's drawing code. Code inside the span is interpreted. Emulation thread only.
#pragma once

#include <stdint.h>

#include "core/memory/address_map.h"
#include "guest/cpu_state.h"
#include "support/c_linkage.h"

PSX_C_BEGIN

enum {
    SPAN_OK = 0,
    SPAN_NO_PC = 1,
    SPAN_LEFT = 2,           // control left other than by a call from inside
    SPAN_CALL_BAIL = 3,      // a call did not come back
    SPAN_BUDGET = 4,         // too many instructions
    SPAN_REFUSED = 5,        // not runnable code
    SPAN_BAD_ARGUMENTS = 6,  // or a span is already running
    SPAN_WRONG_RETURN = 7
};

typedef struct DirtyRamSpanFailure {
    uint32_t reason;
    uint32_t pc;
    uint32_t start, end;
    uint32_t ra;
    uint32_t returned_pc;  // for SPAN_WRONG_RETURN
    uint64_t instructions;
} DirtyRamSpanFailure;

// Runs from `start` until control reaches `end`. 1 on success, else 0 with the failure recorded.
int dirty_ram_run_span(CPUState* cpu, uint32_t start, uint32_t end, uint64_t max_instructions);
void dirty_ram_span_last_failure(DirtyRamSpanFailure* out);

// Physical bounds of the running span; both 0 when none.
typedef struct GuestSpan {
    uint32_t lo, hi;
} GuestSpan;
extern GuestSpan g_guest_span;

static inline int guest_span_contains(uint32_t address) {
    return psx_physical(address) - g_guest_span.lo < g_guest_span.hi - g_guest_span.lo;
}

// The same for render-pass checkpoints.
void dirty_ram_span_get(uint32_t* lo, uint32_t* hi);
void dirty_ram_span_set(uint32_t lo, uint32_t hi);

PSX_C_END
