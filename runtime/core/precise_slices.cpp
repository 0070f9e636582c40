#include "core/precise_slices.h"

int g_psx_precise_slice;
int g_precise_mode;

void psx_precise_slice_init_from_env() {}

int psx_slice_block_impl(CPUState*, uint32_t, uint32_t, int) {
    return 0;
}
uint64_t g_slice_fired;
uint64_t g_slice_irq_taken;
uint32_t g_slice_entry_deliverable;
uint32_t g_slice_last_block;
uint32_t g_slice_last_first_pc;
uint32_t g_slice_last_first_insn;
uint32_t g_slice_last_committed;
uint32_t g_slice_last_istat;
uint32_t g_slice_last_imask;
uint32_t g_slice_last_sr;
uint32_t g_slice_exit_pc;
uint32_t g_slice_exit_reason;
uint32_t g_slice_exit_iter;
uint32_t g_slice_exit_dispatchable;
uint32_t g_slice_exit_dirty;
uint32_t g_slice_exit_in_text;
uint32_t g_slice_exit_want;
