#include "core/code/interpreter_sites.h"

int g_interpreter_sites_live = 0;

uint32_t interpreter_site_result(CPUState*, uint32_t, uint32_t, uint32_t result) {
    return result;
}

int interpreter_site_branch(CPUState*, uint32_t, uint32_t, int taken) {
    return taken;
}

uint32_t interpreter_site_load(uint32_t, uint32_t value) {
    return value;
}

uint32_t interpreter_site_store(uint32_t, uint32_t value) {
    return value;
}
