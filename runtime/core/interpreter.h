// Executes single guest instructions with everything that compiled code does around them: guest
// time, load delays, the instruction cache, GTE and mod hooks. Runs of instructions are the
// business of core/modified_ram.h and core/precise_slices.h. Emulation thread only.
#pragma once

#include <stdint.h>

#include "guest/cpu_state.h"
#include "support/c_linkage.h"

PSX_C_BEGIN

// The last instruction that was refused. `active` is set by the refusal; whoever runs instructions
// reads it after each and clears it.
typedef struct InterpreterAbort {
    uint8_t active;
    uint32_t pc;
    uint32_t word;
    const char* reason;  // constant text
} InterpreterAbort;

extern InterpreterAbort g_interpreter_abort;
extern uint64_t g_dirty_ram_aborts;
extern uint64_t g_dirty_ram_insns_run;  // all interpreted instructions, delay slots included

// Runs the word fetched from `pc`, a branch together with its delay slot.
// 0: go on at *next. 1: control moved to cpu->pc, or the instruction was refused.
int exec_one_fetched(CPUState* cpu, uint32_t pc, uint32_t word, uint32_t* next);

// The RAM word at a guest address, mirrors folded. Outside RAM: through the memory bus.
uint32_t fetch_word(uint32_t address);

// A load whose value its register shows one instruction late. Only kernel and ROM code sees this.
typedef struct DirtyRamLoadDelay {
    uint32_t reg;
    uint32_t value;
    uint32_t stepped;  // the instruction after the load has run
    uint32_t active;
} DirtyRamLoadDelay;

void dirty_ram_ld_delay_flush(CPUState* cpu);  // the value reaches its register now
void dirty_ram_ld_delay_discard(void);
void dirty_ram_ld_delay_save(DirtyRamLoadDelay* out);
void dirty_ram_ld_delay_restore(const DirtyRamLoadDelay* in);

// One bit for each word of the 8 MiB RAM space: bit (address >> 2) & 31 of word address >> 7.
#define RAM_WORD_BITMAP_WORDS 65536u
extern uint32_t
    g_dirty_ram_exec_pc_bitmap[RAM_WORD_BITMAP_WORDS];  // interpreted since last written

PSX_C_END
