// The multiply/divide unit and the GTE work beside the CPU. Their results are readable after a
// latency; whoever needs one earlier waits. Generated code and the interpreter call this around the
// instructions concerned. Emulation thread only. Generated C code includes this file.
#pragma once

#include <stdint.h>

#include "guest/cpu_state.h"
#include "support/c_linkage.h"

#define PSX_DIV_LATENCY 37u

PSX_C_BEGIN

// Cycles of MULT and MULTU by their first operand.
uint32_t psx_mult_latency_s(uint32_t rs);
uint32_t psx_mult_latency_u(uint32_t rs);

void psx_muldiv_set(CPUState* cpu, uint32_t latency);  // a multiplication or division starts
void psx_muldiv_stall(CPUState* cpu);                  // HI or LO is about to be read

uint32_t psx_gte_cmd_latency(uint32_t command);
void psx_gte_set(CPUState* cpu, uint32_t latency);  // a command starts, after the running one
void psx_gte_stall(CPUState* cpu);                  // a register is about to be written or stored
void psx_gte_read(CPUState* cpu, uint32_t dest);    // ... or moved to this CPU register

PSX_C_END
