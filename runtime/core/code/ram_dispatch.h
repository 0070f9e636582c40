// Runs guest code in RAM. Every compiled form that still matches the bytes in RAM is tried first;
// what remains is interpreted, until compiled code matches again. The dispatch loop hands RAM
// addresses over here. Emulation thread only.
#pragma once

#include <stdint.h>

#include "guest/cpu_state.h"
#include "support/c_linkage.h"

PSX_C_BEGIN

// Runs the code at `target`. `return_pc` is where the caller's guest call is expected to come back,
// or 0. 1: done, cpu->pc holds the next address (0: none). 0: not code that can run here; nothing
// was changed.
int dirty_ram_dispatch(CPUState* cpu, uint32_t target, uint32_t return_pc);

// Runs main-executable code that was translated and starts exactly at `target`; 0: there is none.
int dirty_ram_enter_compiled(CPUState* cpu, uint32_t target);

// Whether nobody had host code for this address when interpreted code came there last, and nothing
// has changed since.
int dirty_ram_is_only_interpreted(uint32_t target);

// --- Who runs ---

enum {
    EXEC_PHASE_HOST = 0,
    EXEC_PHASE_INTERPRETER = 1,
    EXEC_PHASE_LIBRARY = 2,
    EXEC_PHASE_COMPILED = 3,
    EXEC_PHASE_GPU = 4
};

extern int g_dirty_interp_active;  // guest code is being interpreted
extern int g_exec_phase;
extern int g_mixed_depth;  // nesting of compiled code that interpreted code entered

int dirty_ram_interp_is_active(void);
static inline int psx_exec_phase(void) {
    return g_exec_phase;
}

// --- Interrupts while interpreting ---

// The places that check interrupts; the snapshot test of the interrupt code knows them by number.
enum {
    PUMP_NONE = 0,
    PUMP_TRANSFER = 1,    // at the target of a branch or jump
    PUMP_RETURN = 2,      // back at the address that the caller waits for
    PUMP_CLEAN_CODE = 3,  // where compiled code takes over
    PUMP_AFTER_CALL = 5,
    PUMP_LONG_RUN = 6,
    PUMP_SLICE = 7
};

extern uint32_t g_dirty_safe_resume_pc;  // where an interrupt taken now resumes; 0: not pumping
extern int g_cosim_dirty_pump_site;

// Takes a due interrupt at `pc`. 0: go on at pc; 1: the next address is another one, or a call is
// being unwound.
int dirty_ram_pump_boundary(CPUState* cpu, uint32_t pc, int site);

// After a state load.
void dirty_ram_irq_ambient_resync_after_restore(void);

PSX_C_END
