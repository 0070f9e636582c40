// The guest's registers, and the memory around them, as reports print them. Signal handlers may
// call these functions: they read memory and nothing else.
#pragma once

#include "debug/report_file.h"
#include "guest/cpu_state.h"

// r0 to r31 as quoted words. Without a CPU all are 0.
void write_registers(ReportFile& file, const CPUState* cpu);

// JSON members: the code that ra returns to and the function it called, memory at s0, and where the
// game's overlays begin.
void write_memory_peeks(ReportFile& file, const CPUState* cpu);
