// Interrupts as the CPU takes them: a due one sends the guest to its handler, which runs like any
// other code and returns with RFE. core/cpu/interrupt_checks.h decides when. Emulation thread only.
// Generated C code includes this file.
#pragma once

#include <stdint.h>

#include "core/cpu/interrupt_checks.h"
#include "guest/cpu_state.h"
#include "support/c_linkage.h"

// An EPC that stands for code without a guest address: only the host knows where it goes on.
#define PSX_EXCEPTION_SENTINEL 0x80000048u

// SR as the CPU changes it when it takes an exception, and back, where the kernel returns to a
// thread.
static inline uint32_t psx_sr_push(uint32_t sr) {
    return (sr & ~0x3Fu) | ((sr & 0x0Fu) << 2);
}
static inline uint32_t psx_sr_pop(uint32_t sr) {
    return (sr & ~0x3Fu) | ((sr >> 2) & 0x0Fu);
}

PSX_C_BEGIN

// What the CPU does at every exception: sets Cause, EPC and SR, and goes on at the vector. `epc` is
// where the guest returns to; with `in_delay_slot` that is the branch before the instruction.
enum {
    EXCEPTION_INTERRUPT = 0,
    EXCEPTION_LOAD_ADDRESS = 4,
    EXCEPTION_STORE_ADDRESS = 5,
    EXCEPTION_SYSCALL = 8,
    EXCEPTION_BREAK = 9,
    EXCEPTION_RESERVED_INSTRUCTION = 10,
    EXCEPTION_NO_COPROCESSOR = 11
};
void psx_enter_exception(CPUState* cpu, uint32_t code, uint32_t epc, int in_delay_slot);

// ---- Inside a handler ----

// Since the delivery of an interrupt the guest has neither returned nor switched interrupts on.
extern int g_psx_in_exception;
static inline int psx_get_in_exception(void) {
    return g_psx_in_exception;
}

// MTC0, for generated code and the interpreter. Of Cause only the two software interrupts can be
// written.
static inline void psx_mtc0(CPUState* cpu, uint32_t reg, uint32_t value) {
    if (reg == COP0_CAUSE) {
        value = (cpu->cop0[COP0_CAUSE] & ~(uint32_t)SOFTWARE_INTERRUPTS) |
                (value & SOFTWARE_INTERRUPTS);
    }
    cpu->cop0[reg] = value;
    psx_interrupts_need_check();
}

// The CPU leaves the handler. At each RFE; nothing happens outside of handlers.
void psx_leave_handler(void);

static inline void psx_rfe(CPUState* cpu) {
    const uint32_t sr = cpu->cop0[COP0_SR];
    cpu->cop0[COP0_SR] = (sr & ~0x0Fu) | ((sr >> 2) & 0x0F);  // the oldest mode stays
    psx_leave_handler();
    psx_interrupts_need_check();
}

// The same for generated kernel code that changes SR itself. Returns `value`.
uint32_t psx_rfe_mark_escape(uint32_t value);

// The kernel's custom exit: a handler has jumped to a saved context, where it goes on.
void psx_restore_state_escape(void);

// For host code that cannot leave at a check: takes a due interrupt, and returns when the guest is
// back. `resume_pc` may be 0.
void psx_take_interrupts_in_place(CPUState* cpu, uint32_t resume_pc);

// The same when the check was made and has sent the guest to its handler.
void psx_finish_handler(CPUState* cpu, uint32_t resume_pc);

// ---- Snapshots ----

// Host calls into guest code that a snapshot must not cut.
void psx_snapshot_host_call_begin(void);
void psx_snapshot_host_call_end(void);
void psx_snapshot_host_call_reset(void);
uint32_t psx_snapshot_host_call_depth(void);
void psx_snapshot_host_call_restore(uint32_t depth);

uint32_t psx_irq_resume_context_snapshot_site(void);
uint32_t psx_irq_resume_context_snapshot_pc(void);
int psx_irq_resume_context_snapshot_safe_at(uint32_t pc);
int psx_irq_resume_context_snapshot_safe(void);

// ---- Lifecycle, called by the interrupt controller ----

void exceptions_reset(void);
void exceptions_resync_after_restore(void);

// ---- What reports read; core/cpu/interrupt_records.h has more ----

extern uint64_t g_irq_deliver_count, g_vblank_deliver_count, g_cdrom_deliver_count;
extern uint64_t g_exc_cycles_total, g_exc_exits_total;

// By line pending at delivery; 10 is the light pen, 11 none (a software interrupt).
#define EXC_SOURCES 12
extern uint64_t g_exc_src_deliveries[EXC_SOURCES];
extern uint64_t g_exc_src_cycles[EXC_SOURCES];

// Prints the newest delivery of a VBlank to standard error. `tag` may be null.
void interrupts_log_last_vblank_irqctx(const char* tag);

PSX_C_END
