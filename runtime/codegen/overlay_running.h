// Running functions of native overlay libraries, for the loader's own files. Emulation thread only.
#pragma once

#include <cstdint>

#include "codegen/overlay_tables.h"

// The library functions that are running, the innermost first. Each stands on the host stack.
struct OverlayCall {
    OverlayCandidate* candidate;
    const OverlayCall* outer;
};
extern const OverlayCall* g_overlay_running;

struct OverlaySwitches {
    bool native_exec;
    bool diff_mode;      // calls are compared with the interpreter
    bool load_freeze;    // no library is opened
    bool counts_calls;   // for reports on speed
    bool watches_calls;  // for any report, or there is more to do when one returns
};
extern OverlaySwitches g_overlay_switches;

// Calls the function and returns when it leaves. `resume` is where it goes on; 0: at its start.
void overlay_native_call(CPUState* cpu, OverlayCandidate& candidate, uint32_t resume);

// An address without native code may have got some.
void overlay_code_found();

// After every change of what may run natively.
void overlay_forget_ready();

// Whether calls from the interpreter run as units (g_call_unit_depth).
int overlay_unit_defer_enabled();

// The innermost running function holds this guest address.
bool overlay_running_contains(uint32_t pc);

// Counts each time that the answer is yes.
bool overlay_native_blocked(uint32_t address);

// The last calls, kept while the debug server listens.
struct OverlayNativeCall {
    uint32_t address, expected_crc, frame;
    uint64_t sequence;  // from 1
    int returned;
};
constexpr size_t OVERLAY_NATIVE_CALLS_KEPT = 16384;
const OverlayNativeCall& overlay_native_call_record(uint64_t sequence);

// The store that last changed a function while it ran.
struct OverlayLastWrite {
    uint32_t pc, address, size;
};
OverlayLastWrite overlay_last_write();
