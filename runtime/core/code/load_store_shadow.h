// Checks compiled guest code against the interpreter: records the loads and stores of a compiled
// run, then replays the same code interpreted and compares. Nothing starts it in this program yet:
// the mode that every memory access tests (core/time/fast_path_gates.h) stays 0. Emulation thread
// only.
#pragma once

#include <stdint.h>

#include "guest/cpu_state.h"
#include "support/c_linkage.h"

PSX_C_BEGIN

extern int g_ls_suppress_record;  // a count; above 0 nothing is recorded

// While recording: called with the value that was read, or before the value is written.
// While replaying: called instead of the access; the read answers with the recorded value.
uint32_t ls_read_hook(uint32_t address, uint32_t width, uint32_t value);
void ls_write_hook(uint32_t address, uint32_t width, uint32_t value);

void ls_shadow_record_unreplayable(uint32_t address, uint32_t value);
void ls_note_exception_entry(void);

// Generated code may call this where a block begins; ordinary translations don't.
void ls_at_leader(uint32_t block_pc, CPUState* cpu);

PSX_C_END
