// Diagnostics of the seam between interpreted and compiled guest code: a ring of the calls that
// interpreted code makes from a chosen window of call sites. Off in this program. Emulation thread
// only.
#pragma once

#include <stddef.h>
#include <stdint.h>

#include "guest/cpu_state.h"
#include "support/c_linkage.h"

PSX_C_BEGIN

// Calls from [g_callret_lo, g_callret_hi) are recorded; lo = hi: none.
extern uint32_t g_callret_lo;
extern uint32_t g_callret_hi;

static inline int callret_armed(void) {
    return g_callret_lo < g_callret_hi;
}

// How a call from interpreted code went.
enum {
    CALL_INTERPRETED = 1,
    CALL_COMPILED_BAIL = 2,
    CALL_COMPILED_LEFT_PC = 3,
    CALL_COMPILED_BROKEN = 4,
    CALL_COMPILED = 5,
    CALL_OVERRIDE = 6,
    CALL_NATIVE_BAIL = 7,
    CALL_NATIVE_LEFT_PC = 8,
    CALL_NATIVE_BROKEN = 9,
    CALL_NATIVE = 10,
    CALL_FOLLOWED = 14,
    CALL_REDISPATCHED = 0x100  // added when the return needed another dispatch
};

int callret_begin(CPUState* cpu, uint32_t call_pc, uint32_t target);  // slot; -1: not recorded
void callret_end(int slot, CPUState* cpu, int path);

// Parts of the run report: JSON members with a comma after each, and one JSON object. They return
// the length; 0: nothing was recorded.
int dirty_ram_re954_json(char* text, size_t size);
int dirty_ram_xprobe_json(char* text, size_t size);

PSX_C_END
