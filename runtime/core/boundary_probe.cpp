#include "core/boundary_probe.h"

uint32_t g_callret_lo = 0;
uint32_t g_callret_hi = 0;

int callret_begin(CPUState*, uint32_t, uint32_t) {
    return -1;
}

void callret_end(int, CPUState*, int) {}
