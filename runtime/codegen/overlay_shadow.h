// Compares native overlay code with the interpreter while the game runs: the interpreter executes a
// call for real, then the native function gets the same registers and the same memory. A function
// that differs is never run again. For the loader's own files; emulation thread only.
#pragma once

#include "codegen/overlay_tables.h"
#include "guest/cpu_state.h"

struct OverlayShadow {
    bool active;
    const OverlayCandidate* candidate;  // whose native side runs now
};
extern OverlayShadow g_overlay_shadow;

void overlay_shadow_set_address(uint32_t address);  // compares this function alone; 0: all

// Whether the next call of the candidate is to be compared.
bool overlay_shadow_wants(const OverlayCandidate& candidate);
int overlay_shadow_run(CPUState* cpu, OverlayCandidate& candidate, uint32_t pc);
int overlay_shadow_skip_interior();  // only whole calls are compared
