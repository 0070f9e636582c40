#include "core/function_trace.h"

void fntrace_record(CPUState*, uint32_t) {}

void fntrace_set_game_range(uint32_t) {}

int fntrace_is_game_started() {
    return 0;
}

void fntrace_restore_game_started(int) {}

void fntrace_maybe_mark_game_started(CPUState*, uint32_t) {}
uint64_t g_fntrace_seq;

const FunctionEntryRecord* fntrace_ring() {
    return 0;
}

void fntrace_arm(uint32_t) {}

void fntrace_arm_from_env(const char*) {}

void fntrace_arm_clear() {}

int fntrace_arm_count() {
    return 0;
}

uint32_t fntrace_arm_get(int) {
    return 0;
}

void fntrace_clear() {}
DispatchRecord g_disp_tail[DISPATCH_TAIL_SIZE];
uint64_t g_disp_tail_seq;
StackDomainRecord g_spdom_ring[STACK_DOMAIN_RING_SIZE];
uint64_t g_spdom_seq;
uint32_t g_insn_log_frozen;

uint32_t parity_host_frame() {
    return 0;
}

uint64_t parity_host_cycle() {
    return 0;
}

uint32_t parity_rw_cb(void* context, uint32_t address) {
    return static_cast<CPUState*>(context)->read32(address);
}
