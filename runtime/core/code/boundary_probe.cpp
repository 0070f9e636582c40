#include "core/code/boundary_probe.h"

uint32_t g_callret_lo = 0;
uint32_t g_callret_hi = 0;

int callret_begin(CPUState*, uint32_t, uint32_t) {
    return -1;
}

void callret_end(int, CPUState*, int) {}

int dirty_ram_re954_json(char*, size_t) {
    return 0;
}

int dirty_ram_xprobe_json(char*, size_t) {
    return 0;
}
