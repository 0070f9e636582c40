#include "core/interpreter.h"

InterpreterAbort g_interpreter_abort;
uint64_t g_dirty_ram_aborts;
uint64_t g_dirty_ram_insns_run;

int exec_one_fetched(CPUState*, uint32_t, uint32_t, uint32_t*) {
    return 0;
}

uint32_t fetch_word(uint32_t) {
    return 0;
}

void dirty_ram_ld_delay_flush(CPUState*) {}

void dirty_ram_ld_delay_discard() {}

void dirty_ram_ld_delay_save(DirtyRamLoadDelay*) {}

void dirty_ram_ld_delay_restore(const DirtyRamLoadDelay*) {}
uint32_t g_dirty_ram_exec_pc_bitmap[RAM_WORD_BITMAP_WORDS];
