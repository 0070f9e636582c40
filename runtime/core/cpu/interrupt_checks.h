// Interrupts reach guest code at check points: generated code checks at the end of every block, the
// interpreter at control transfers. The check is also the safe point for save states, rewind and
// the debug server. Emulation thread only. Generated C code includes this file.
//
// Frames between a check and the guest code that it interrupts hold no destructor, lock or memory.
#pragma once

#include <stdint.h>

#include "core/time/cycles.h"
#include "guest/cpu_state.h"
#include "support/c_linkage.h"

PSX_C_BEGIN

// ---- Checking ----

void psx_check_interrupts(CPUState* cpu);

// The same with the guest address at which execution goes on.
void psx_check_interrupts_at(CPUState* cpu, uint32_t resume_pc);

// Blocks that have nothing to do but to count pass their checks over (`psx_quiet_until`). Whatever
// can make a check matter ends that at once: a pending line, a change of SR or Cause, a request.
static inline void psx_interrupts_need_check(void) {
    psx_end_quiet();
}

// The end of every block of generated code. 1: the handler returned somewhere else; the function
// must leave, cpu->pc tells where to.
int psx_check_interrupts_at_block_end(CPUState* cpu, uint32_t next_pc);

static inline int psx_block_end(CPUState* cpu, uint32_t next_pc) {
    return PSX_UNLIKELY(psx_cycle_count >= psx_quiet_until) &&
           psx_check_interrupts_at_block_end(cpu, next_pc);
}

// Code has changed, and a generated function that runs now may hold the old one: it leaves at its
// next block, so that the dispatch loop chooses again.
void psx_leave_changed_code(void);

// Whether the guest gets to `pc` since it was left there, by an interrupt or by the above, and not
// by a call or a jump. Answers yes once.
int psx_code_goes_on_at(uint32_t pc);

// Whether the guest comes back into a function that begins with a loop, and was left there by an
// interrupt. Host code that hears of calls has heard of this one. Each that asks gets one yes.
enum { ASKS_FOR_OVERRIDES = 1, ASKS_FOR_HOOKS = 2 };
int psx_function_goes_on_at(const CPUState* cpu, uint32_t pc, uint32_t who_asks);
void psx_note_function_left(const CPUState* cpu, uint32_t pc);  // code there has begun already

// The same before code at `pc` runs, which may have been checked in this very cycle.
int psx_check_interrupts_dispatch_entry(CPUState* cpu, uint32_t pc);

static inline int psx_block_begin(CPUState* cpu, uint32_t pc) {
    return PSX_UNLIKELY(psx_cycle_count >= psx_quiet_until) &&
           psx_check_interrupts_dispatch_entry(cpu, pc);
}

int psx_interrupts_checked_at_current_cycle(uint32_t pc);
void psx_interrupts_count_as_checked(uint32_t pc);

// Whether the CPU would take an interrupt now, as the console's does: outside of handlers, and
// without the pause that follows one which acknowledged nothing.
int psx_interrupt_is_due(const CPUState* cpu);

int psx_interrupt_delivery_needed(const CPUState* cpu);

// ---- Resume addresses ----

void psx_irq_arm_compiled_resume_pc(uint32_t pc);
void psx_irq_clear_resume_latches(void);
uint32_t psx_last_irq_check_pc(void);
uint32_t psx_compiled_irq_resume_pc(void);
uint64_t psx_last_irq_check_cycle(void);

void interrupt_checks_note_vblank(void);  // restarts the count of checks in this frame

// ---- What reports read ----

// Checks that were made. Those that quiet blocks passed over count nowhere.
uint64_t psx_interrupt_total_checks(void);
uint32_t psx_interrupt_fast_maintenance(void);  // passes that looked for requests

// Each pointer may be null.
void psx_get_freeze_diag(uint64_t* total_checks, uint32_t* checks_since_vblank,
                         uint32_t* in_exception, uint64_t* holdoff_cycles, uint64_t* taken,
                         uint64_t* blocked);
void psx_interrupt_delivery_diag(uint64_t* forced, uint64_t* deliverable, uint64_t* nothing,
                                 uint64_t* masked, uint64_t* holdoff, uint64_t* nested);
void psx_interrupt_check_path_diag(uint64_t* passes, uint64_t* masked, uint64_t* idle,
                                   uint64_t* total, uint64_t* decisions, uint64_t* deliveries);

PSX_C_END
