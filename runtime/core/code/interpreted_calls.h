// Calls that interpreted code makes: the callee runs as host code where there is some, and comes
// back to the interpreter. Emulation thread only.
#pragma once

#include <stdint.h>

#include "guest/cpu_state.h"

// A JAL, or a JALR that links r31 (`by_register`), has set r31 and run its delay slot. The callee
// runs compiled where it can. 1: control moved to cpu->pc; 0: the callee came back, go on at *next.
int interp_call(CPUState* cpu, uint32_t call_pc, uint32_t target, int by_register, uint32_t* next);
