// Compares native overlay code with the interpreter while the game runs. The interpreter executes a
// call for real, as far as the function goes; then the native function gets the registers from
// before and the same answers from memory, and must come to the same result. One that does not is
// never run again. For the loader's own files; emulation thread only.
#pragma once

#include "codegen/overlay_tables.h"
#include "guest/cpu_state.h"

struct OverlayShadow {
    bool active;
    OverlayCandidate* candidate;  // whose native side runs now
};
extern OverlayShadow g_overlay_shadow;

void overlay_shadow_set_address(uint32_t address);  // compares this function alone; 0: all

// Whether the next call of the candidate is to be compared.
bool overlay_shadow_wants(const OverlayCandidate& candidate);

// 0: not now, and nothing was done. Else the call is made, and cpu->pc the next address. `resume`
// is where a function goes on; 0: at its start.
int overlay_shadow_run(CPUState* cpu, OverlayCandidate& candidate, uint32_t pc, uint32_t resume);

// A native function that is being compared calls another one: its part ends here, without return.
void overlay_shadow_end_at_call(CPUState* cpu, uint32_t target);
