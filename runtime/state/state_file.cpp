#include "state/state_file.h"

// States are not built yet.

int g_boot_state_cpu_timing_restored = 0;

void boot_state_trigger_capture(const CPUState*) {}
