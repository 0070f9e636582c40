// The whole machine as one block of numbered sections, in a file or in memory: what save slots,
// rewind and the determinism check write and read. Emulation thread only.
#pragma once

#include "guest/cpu_state.h"
#include "support/c_linkage.h"

PSX_C_BEGIN

// 1 after a load that restored the busy times and pending loads of the CPU. Resynchronising guest
// time reads and clears it.
extern int g_boot_state_cpu_timing_restored;

// The game's own code has just started: writes the state file that was asked for, if any.
void boot_state_trigger_capture(const CPUState* cpu);

PSX_C_END
