// Where single instructions of interpreted code compute with wider screen bounds, so that what
// stands beside the console's picture isn't cut off (the sites of enhance/widescreen_sites.h). The
// interpreter asks at the kinds of instruction that can be such a site, and only while there are
// any. Emulation thread only.
#pragma once

#include <stdint.h>

#include "guest/cpu_state.h"
#include "support/c_linkage.h"

PSX_C_BEGIN

extern int g_interpreter_sites_live;

// Each returns what takes the place of its last argument. The registers are still those before the
// instruction.
uint32_t interpreter_site_result(CPUState* cpu, uint32_t pc, uint32_t word, uint32_t result);
int interpreter_site_branch(CPUState* cpu, uint32_t pc, uint32_t word, int taken);
uint32_t interpreter_site_load(uint32_t pc, uint32_t word, uint32_t value);

PSX_C_END
