// Interrupts as the CPU takes them: a due one runs the guest's handler in a nested dispatch, on top
// of the interrupted code's host frames, and a long jump ends it. core/cpu/interrupt_checks.h
// decides when. Emulation thread only. Generated C code includes this file.
#pragma once

#include <stdint.h>

#include "core/cpu/interrupt_checks.h"
#include "guest/cpu_state.h"
#include "support/c_linkage.h"

// An EPC that says "no address to return to": the interrupted code is known to the host only.
#define PSX_EXCEPTION_SENTINEL 0x80000048u

// SR as the CPU changes it when it takes an exception, and back at RFE. RFE leaves interrupts of
// the oldest level off.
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
    EXCEPTION_SYSCALL = 8
};
void psx_enter_exception(CPUState* cpu, uint32_t code, uint32_t epc, int in_delay_slot);

// ---- Inside a handler ----

extern int g_psx_in_exception;
static inline int psx_get_in_exception(void) {
    return g_psx_in_exception;
}

uint64_t psx_exception_setjmp_epoch(void);  // counts deliveries

extern uint32_t g_async_rfe_resume_pc;  // where a return to the sentinel outside a handler goes on
extern uint64_t g_async_rfe_set_count;  // how often it was set

// Why the running handler is being left.
enum { EXC_ESCAPE_NONE = 0, EXC_ESCAPE_RFE = 1, EXC_ESCAPE_STATE = 2, EXC_ESCAPE_SENTINEL = 3 };
extern int g_exc_escape_reason;
extern int g_rfe_escape_pending;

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

// Generated kernel code calls this at an RFE and goes on; the dispatch loop and the interpreter
// call the check after every target, which then leaves the handler.
uint32_t psx_rfe_mark_escape(uint32_t value);
void psx_rfe_escape(CPUState* cpu);

static inline void psx_rfe_escape_check(CPUState* cpu) {
    if (PSX_UNLIKELY(g_rfe_escape_pending)) {
        psx_rfe_escape(cpu);
    }
}

static inline void psx_rfe(CPUState* cpu) {
    cpu->cop0[COP0_SR] = psx_sr_pop(cpu->cop0[COP0_SR]);
    psx_rfe_mark_escape(0);
    psx_interrupts_need_check();
}

// The kernel's custom exit: a handler that jumps to a saved context instead of returning.
void psx_restore_state_escape(void);

// Leaves the handler at once.
__attribute__((noreturn)) void psx_exception_longjmp(void);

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

// ---- What reports read ----

extern uint64_t g_irq_deliver_count, g_vblank_deliver_count, g_cdrom_deliver_count;
extern uint64_t g_psx_bail_anomaly;  // calls that had lost their way when an interrupt came
extern uint64_t g_exc_cycles_total, g_exc_exits_total;

// By line pending at delivery; 10 is the light pen, 11 none (a software interrupt).
#define EXC_SOURCES 12
extern uint64_t g_exc_src_deliveries[EXC_SOURCES];
extern uint64_t g_exc_src_cycles[EXC_SOURCES];

typedef struct IrqContextRecord {
    uint64_t sequence;
    uint64_t cycle;
    uint32_t frame;
    uint32_t istat, imask;
    uint32_t sr;          // before the delivery
    uint32_t word_79d44;  // the guest word at 0x80079D44
    uint32_t cdrom_dma;   // a CD-ROM transfer ran
    uint32_t vblank_pending;
    uint32_t dma_depth;
    uint32_t resume_pc, epc, exit_pc;
    uint32_t exit_reason;
    uint32_t same_thread;  // decision to restore the interrupted registers
    uint32_t restored;
    uint32_t v0_exit, v0_saved;
    uint32_t v1_exit, v1_saved;
    uint32_t ra_exit, ra_saved;
    uint32_t state_restores;
    uint32_t sp_entry;
    uint32_t pump_site;
    uint64_t exit_cycle;
} IrqContextRecord;

#define IRQCTX_RING_SIZE 4096u
extern IrqContextRecord g_irqctx_ring[IRQCTX_RING_SIZE];
extern uint64_t g_irqctx_seq;

// Prints the newest delivery of a VBlank to standard error. `tag` may be null.
void interrupts_log_last_vblank_irqctx(const char* tag);

PSX_C_END
