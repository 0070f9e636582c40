#include "core/modified_ram.h"

int dirty_ram_dispatch(CPUState*, uint32_t, uint32_t) {
    return 0;
}
int g_dirty_interp_active;
int g_exec_phase;
int g_mixed_depth;

int dirty_ram_interp_is_active() {
    return 0;
}

int psx_exec_phase() {
    return 0;
}
uint32_t g_dirty_safe_resume_pc;
int g_cosim_dirty_pump_site;

int dirty_ram_pump_boundary(CPUState*, uint32_t, int) {
    return 0;
}

void dirty_ram_irq_ambient_resync_after_restore() {}

int interp_call(CPUState*, uint32_t, uint32_t, int, uint32_t*) {
    return 0;
}

int dirty_ram_run_span(CPUState*, uint32_t, uint32_t, uint64_t) {
    return 0;
}

void dirty_ram_span_last_failure(DirtyRamSpanFailure*) {}

void dirty_ram_span_get(uint32_t*, uint32_t*) {}

void dirty_ram_span_set(uint32_t, uint32_t) {}
uint64_t g_dirty_ram_blocks_run;
uint64_t g_dirty_ram_native_handoffs;
uint64_t g_dirty_pump_max_gap_insns;
uint64_t g_dirty_pump_count;
uint64_t g_dirty_window_dispatches;
uint64_t g_dirty_ram_guard_yields;
uint64_t g_dirty_ram_unsupported_midblock;
uint32_t g_dirty_ram_last_unsupported_entry;
uint32_t g_dirty_ram_last_unsupported_entry_ra;
uint32_t g_dirty_ram_last_unsupported_entry_sp;
uint32_t g_dirty_ram_last_unsupported_insns;
uint32_t g_dirty_ram_last_unsupported_pc;
uint32_t g_dirty_ram_last_unsupported_insn;
const char* g_dirty_ram_last_unsupported_reason;
uint64_t g_pczero_count;
int g_pczero_latched;
uint32_t g_pczero_addr;
uint32_t g_pczero_ra;
uint32_t g_pczero_in_exc;
uint32_t g_pczero_async_rfe;
uint32_t g_pczero_dirty_safe;
uint64_t g_sentinel_reach_dirty;

DirtyRamPcEntry* dirty_ram_pc_table() {
    return 0;
}
uint32_t g_dirty_ram_dispatch_pc_bitmap[65536];
uint32_t g_dirty_ram_dispatch_seg_bitmap[3 * 65536];
