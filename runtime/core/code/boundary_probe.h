// Diagnostics of the seam between interpreted and compiled guest code: a ring of the calls that
// interpreted code makes from a chosen window of call sites, and a probe of the calls that native
// overlay libraries would make to watched addresses. Both are off until a tool arms them. Emulation
// thread only.
#pragma once

#include <cstddef>
#include <cstdint>

#include "guest/cpu_state.h"
#include "support/json_values.h"
#include "support/record_ring.h"

// Calls from [g_callret_lo, g_callret_hi) are recorded; lo = hi: none.
extern uint32_t g_callret_lo;
extern uint32_t g_callret_hi;

inline int callret_armed() {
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

struct CallReturn {
    uint64_t cycle;
    uint32_t frame;
    uint32_t call_pc, target;
    struct CallReturnRegisters {
        uint32_t pc, ra, sp, s0, s3, v0;
    } before, after;
    int path;  // CALL_...; 0: not back yet
    int bailed, in_exception;

    // What happened between the two.
    uint32_t compiled_dispatches, interpreted_runs, exceptions;
    uint32_t last_function;

    void list_fields(uint64_t number, JsonObject& to) const;
};
extern RecordRing<CallReturn, 64> g_callret_ring;

// ---- Entries of certain functions, by frame ----

// While the debug server runs: at a dispatch that compiled code did not take, or, from interpreted
// code, where compiled code may take over.
void boundary_probe_note_entry(uint32_t target, int from_interpreter);

// ---- Calls of watched addresses ----

// Around each call that native overlay code makes through the host; `returns` is 1 after it. Ends
// the program when a frame has more of them than the probe is armed for.
void dirty_ram_xprobe_call_note(const CPUState* cpu, uint32_t target, uint32_t return_pc,
                                int returns);

void dirty_ram_xprobe_arm(int crossings_per_frame, int stack_kb, int first_frame);
void dirty_ram_xprobe_watch_set(const char* addresses);  // numbers, at most 32
int dirty_ram_xprobe_watch_count();
int dirty_ram_xprobe_watch_get(int index, uint32_t* physical);  // 0: past the last one

// Parts of the run report: JSON members with a comma after each, and one JSON object. They return
// the length; 0: nothing was recorded.
int dirty_ram_re954_json(char* text, size_t size);
int dirty_ram_xprobe_json(char* text, size_t size);
