// Calls made by interpreted code. If the callee has compiled code or an override, this runs it
// before the interpreter continues. Emulation thread only.
#pragma once

#include <stdint.h>

#include "guest/cpu_state.h"

// Calls `target`. The JAL, or the JALR to r31 (`by_register`), must already have set r31 and
// executed its delay slot. Returns 0 if the callee has returned and the guest continues at *next,
// or 1 if it continues at cpu->pc.
int interp_call(CPUState* cpu, uint32_t call_pc, uint32_t target, int by_register, uint32_t* next);
