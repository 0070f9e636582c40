// Where the widescreen engine changes what single instructions of interpreted code compute. The
// interpreter asks at the kinds of instruction that can be such a site, and only while any site is
// live; none is in this program yet. Emulation thread only.
#pragma once

#include <stdint.h>

#include "guest/cpu_state.h"
#include "support/c_linkage.h"

PSX_C_BEGIN

extern int g_interpreter_sites_live;

// Each returns what takes the place of its last argument.
uint32_t interpreter_site_result(CPUState* cpu, uint32_t pc, uint32_t word, uint32_t result);
int interpreter_site_branch(CPUState* cpu, uint32_t pc, uint32_t word, int taken);
uint32_t interpreter_site_load(uint32_t pc, uint32_t value);
uint32_t interpreter_site_store(uint32_t pc, uint32_t value);

PSX_C_END
