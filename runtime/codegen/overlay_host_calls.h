// The services that native overlay libraries get from the program through a table
// (codegen/overlay_host_table.h), and the rules by which their interrupt checks are thinned out.
// Emulation thread only.
#pragma once

#include "codegen/overlay_host_table.h"

// The one table of the process, also for translated BIOS images.
const OverlayHostCallbacks* overlay_loader_callbacks(void);

// Slots 0 to 3.
void overlay_dispatch_call_probed(CPUState* cpu, uint32_t target, uint32_t return_pc);
void overlay_ci_wrapper(CPUState* cpu);
void overlay_ci_at_wrapper(CPUState* cpu, uint32_t resume_pc);
void overlay_cpu_charge(uint32_t cycles);

// Which interrupt checks of native code are left out. overlay_loader_set_irq_suppress
// (codegen/overlay_diagnostics.h) changes the first two while the program runs.
typedef struct OverlayInterruptPolicy {
    int suppress;  // on: all checks, or with a rate all but every rate-th
    uint32_t rate;
    uint32_t cycle_budget;  // guest cycles from one check to the next
    int skip_cdrom_only;    // nothing but the disc drive waits
    int defer_cdrom;        // the disc drive waits while others are served
    int return_pump;        // one more check whenever native code returns
} OverlayInterruptPolicy;
extern OverlayInterruptPolicy g_overlay_interrupts;

// The check when native code has returned, with `return_pump`.
void overlay_check_on_return(CPUState* cpu);

// Lines that a deferral hides are pending again: the check that hid them was left by a long jump.
void overlay_show_hidden_interrupts(void);
