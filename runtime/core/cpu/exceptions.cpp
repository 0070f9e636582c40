#include "core/cpu/exceptions.h"

#include <csetjmp>
#include <cstdio>
#include <cstdlib>
#include <cstring>

#include "codegen/overlay_loader.h"
#include "core/code/load_store_shadow.h"
#include "core/code/ram_dispatch.h"
#include "core/cpu/exception_state.h"
#include "core/cpu/guest_nesting.h"
#include "core/cpu/guest_threads.h"
#include "core/cpu/interrupts.h"
#include "core/cpu/scheduler.h"
#include "core/memory/memory_bus.h"
#include "core/time/frame_count.h"
#include "debug/hooks.h"
#include "gpu/dma.h"
#include "guest/bios_backends.h"
#include "guest/dispatch_state.h"
#include "mods/mod_hooks.h"
#include "netplay/netplay.h"
#include "state/hooks.h"
#include "support/environment.h"

// A delivery does what the CPU does (Cause, SR, EPC), then runs the guest's handler in a dispatch
// of its own, on top of the interrupted code's host frames. The handler ends in one of three ways:
// its RFE, the kernel's jump to a saved context (both long jumps back into the delivery), or a
// dispatch that has nothing left to run. The interrupted generated code goes on after the check, so
// the registers must be the ones that it was interrupted with, whatever the handler left.

int g_exc_escape_reason;
int g_rfe_escape_pending;
uint32_t g_async_rfe_resume_pc;
uint64_t g_async_rfe_set_count;

uint64_t g_irq_deliver_count, g_vblank_deliver_count, g_cdrom_deliver_count;
uint64_t g_psx_bail_anomaly;
uint64_t g_exc_cycles_total, g_exc_exits_total;
uint64_t g_exc_src_deliveries[EXC_SOURCES];
uint64_t g_exc_src_cycles[EXC_SOURCES];
IrqContextRecord g_irqctx_ring[IRQCTX_RING_SIZE];
uint64_t g_irqctx_seq;

using namespace exceptions;

State exceptions::s;
int g_psx_in_exception;

namespace {

constexpr uint32_t VECTOR = 0x80000080, VECTOR_IN_ROM = 0xBFC00180;

constexpr uint64_t HOLDOFF_UNCHANGED = 8192;  // cycles, when the handler acknowledged nothing
constexpr uint64_t HOLDOFF = 128;

// ---- Switches ----

bool clear_resume_latch() {
    static const bool on = environment_integer("PSX_EXC_CLEAR_RESUME_LATCH").value_or(1) != 0;
    return on;
}

// When the interrupted registers are restored after a handler.
enum SameThreadRestore {
    RESTORE_NEVER = 0,
    RESTORE_AT_EPC = 1,
    RESTORE_AT_EPC_IN_THREAD = 2,
    RESTORE_IN_THREAD = 3
};

int same_thread_restore() {
    static const int chosen = [] {
        const char* value = getenv("PSX_SAME_THREAD_RESTORE");
        const bool valid = value && value[0] >= '0' && value[0] <= '3' && !value[1];
        return valid ? value[0] - '0' : -1;
    }();
    if (chosen >= 0) {
        return chosen;
    }
    return psx_netplay_active() || psx_selfcheck_enabled() ? RESTORE_IN_THREAD : RESTORE_AT_EPC;
}

EnvSwitch s_defers_switches("PSX_DEFER_SWITCH", EnvRule::ON_UNLESS_0);

bool in_rom(uint32_t pc) {
    return (pc & 0x1FF80000) == 0x1FC00000;
}

// Whether an interrupted program can be continued at this address.
bool can_resume_at(uint32_t pc) {
    return pc != 0 && pc % 4 == 0 &&
           ((pc & 0x1FFFFFFF) < g_psx_ram_size || (in_rom(pc) && psx_is_dispatchable(pc)));
}

// Whether everything about the running code stands in the guest's registers and at this address.
// Translated code is always so at its checks. The interpreter has host frames to return to after a
// call, inside a slice, and when translated code called it.
bool can_leave_host_frames(uint32_t pc) {
    const int site = g_cosim_dirty_pump_site;
    return site == PUMP_NONE ||
           (site <= PUMP_LONG_RUN && site != PUMP_AFTER_CALL && !g_psx_in_exception &&
            !g_call_unit_depth && g_psx_dispatch_depth <= 1 && pc != 0 && pc % 4 == 0 &&
            g_dirty_safe_resume_pc && same_address(pc, g_dirty_safe_resume_pc));
}

// ---- Thread switches at the end of a handler ----

[[noreturn]] void run_current_thread() {
    s.compiled_resume_pc = 0;
    g_ls_suppress_record--;
    psx_scheduler_escape(SCHED_SWITCH, 0);
}

// ---- Delivery ----

// What the interrupted code must find again.
struct SavedRegisters {
    uint32_t gpr[32];
    uint32_t hi, lo;
};

void restore_registers(CPUState* cpu, const SavedRegisters& saved, bool keep_k0) {
    const uint32_t k0 = cpu->gpr[GPR_K0];
    memcpy(cpu->gpr, saved.gpr, sizeof saved.gpr);
    cpu->hi = saved.hi;
    cpu->lo = saved.lo;
    if (keep_k0) {
        cpu->gpr[GPR_K0] = k0;
    }
}

// What every BIOS puts at the vector in RAM: lui, addiu and jr with one register. It is followed
// here; other code runs as it is.
uint32_t handler_behind(CPUState* cpu, uint32_t vector) {
    if (vector != VECTOR) {
        return vector;
    }
    const uint32_t lui = cpu->read32(vector);
    const uint32_t addiu = cpu->read32(vector + 4);
    const uint32_t jr = cpu->read32(vector + 8);
    const uint32_t reg = lui >> 16 & 31;
    if (reg == 0 || lui >> 21 != 0x1E0 || addiu >> 16 != (0x2400 | reg << 5 | reg) ||
        jr != (reg << 21 | 8)) {
        return vector;
    }
    return cpu->gpr[reg] = (lui << 16) + uint32_t(int32_t(int16_t(addiu)));
}

// Runs the handler until it is left. Nothing that changes after the jump point stands in a local.
void run_handler(CPUState* cpu, uint32_t handler, IrqContextRecord* record) {
    struct Frame {
        jmp_buf outer_exit;
        GuestNesting nesting;
        PsxModEntryContext mod_entry;
        uint32_t host_calls;
        volatile uint32_t target;
    } frame;
    memcpy(&frame.outer_exit, &s.handler_exit, sizeof frame.outer_exit);
    frame.nesting = guest_nesting_take();
    mod_runtime_function_entry_context_save(&frame.mod_entry);
    frame.host_calls = s.host_calls;
    frame.target = handler;
    if (frame.nesting.call_bail) {
        g_psx_bail_anomaly++;
        frame.nesting.call_bail = 0;
    }
    s.epoch++;

    for (;;) {
        guest_nesting_put(
            {.exec_phase = EXEC_PHASE_COMPILED,
             .safe_resume_pc = clear_resume_latch() ? 0 : frame.nesting.safe_resume_pc});
        const int escape = setjmp(s.handler_exit);
        if (escape == 0) {
            psx_dispatch(cpu, frame.target);
            break;
        }
        mod_runtime_function_entry_context_restore(&frame.mod_entry);
        s.host_calls = frame.host_calls;
        if (escape == EXC_ESCAPE_RFE) {
            debug_server_log_restore_event(4, cpu->pc, 1);
            break;
        }
        // The kernel went back to a saved context, which belongs to this same delivery.
        record->state_restores++;
        debug_server_log_restore_event(3, cpu->pc, 2);
        frame.target = cpu->pc;
    }

    memcpy(&s.handler_exit, &frame.outer_exit, sizeof frame.outer_exit);
    guest_nesting_put(frame.nesting);
}

void count_exception_time(uint32_t lines, uint64_t cycles) {
    g_exc_exits_total++;
    g_exc_cycles_total += cycles;
    const uint32_t sources = lines ? lines : 1u << (EXC_SOURCES - 1);
    for (int source = 0; source < EXC_SOURCES; source++) {
        if (sources >> source & 1) {
            g_exc_src_deliveries[source]++;
            g_exc_src_cycles[source] += cycles;
        }
    }
}

// A handler that acknowledged nothing would be entered again at once, for ever.
uint64_t holdoff_after(uint32_t istat_at_delivery) {
    if (pending_lines() && i_stat == istat_at_delivery) {
        return psx_cycle_count + HOLDOFF_UNCHANGED;
    }
    const uint32_t active = pending_lines() | (istat_at_delivery & ~i_stat);
    return active & (1u << IRQ_SIO) ? 0 : psx_cycle_count + HOLDOFF;  // pads are in a hurry
}

IrqContextRecord* start_record(const CPUState* cpu, uint32_t lines) {
    IrqContextRecord* const record = &g_irqctx_ring[g_irqctx_seq % IRQCTX_RING_SIZE];
    *record = {};
    record->sequence = g_irqctx_seq++;
    record->cycle = psx_cycle_count;
    record->frame = uint32_t(s_frame_count);
    record->istat = i_stat;
    record->imask = i_mask;
    record->sr = cpu->cop0[COP0_SR];
    psx_peek_word(0x80079D44, &record->word_79d44);
    record->cdrom_dma = uint32_t(dma_cdrom_transfer_active());
    record->vblank_pending = lines & 1;
    record->dma_depth = uint32_t(g_dma_exec_depth);
    record->resume_pc = s.last_check_pc;
    record->sp_entry = cpu->gpr[GPR_SP];
    record->pump_site = uint32_t(g_cosim_dirty_pump_site);
    return record;
}

// Where the guest is told to return to.
uint32_t choose_epc(const CPUState* cpu) {
    uint32_t epc = s.last_check_pc;
    if (epc == 0 && psx_scheduler_top_level_resume_active()) {
        epc = cpu->pc;
    }
    if (can_resume_at(epc)) {
        g_exc_escape_reason = EXC_ESCAPE_NONE;
        return epc;
    }
    // Only the host knows where the interrupted code goes on. The kernel gets an address that the
    // dispatch recognises when it returns there.
    psx_host_write_word(PSX_EXCEPTION_SENTINEL, 0);
    g_exc_escape_reason = EXC_ESCAPE_SENTINEL;
    return PSX_EXCEPTION_SENTINEL;
}

struct Interrupted {
    SavedRegisters registers;
    uint32_t sr, epc, tcb;
    bool nested;  // in another handler
};

// Gives the interrupted code its registers back where the handler has returned to it.
void settle_registers(CPUState* cpu, const Interrupted& before, uint32_t tcb,
                      IrqContextRecord* record) {
    const int reason = g_exc_escape_reason;
    const bool same_thread = before.tcb != 0 && before.tcb == tcb;
    const bool left_by_jump = reason == EXC_ESCAPE_RFE || reason == EXC_ESCAPE_STATE;
    const bool at_epc = reason != EXC_ESCAPE_SENTINEL && same_address(cpu->pc, before.epc);
    // Threads in one loop are interrupted at one address: a change to such a thread is no return.
    const bool changed_thread = before.tcb != 0 && tcb != 0 && !same_thread;
    const int mode = same_thread_restore();
    bool restore = (mode == RESTORE_AT_EPC && at_epc && !changed_thread) ||
                   (mode == RESTORE_AT_EPC_IN_THREAD && at_epc && same_thread) ||
                   (mode == RESTORE_IN_THREAD && left_by_jump && same_thread);
    if (same_thread && before.epc == PSX_EXCEPTION_SENTINEL && left_by_jump) {
        if (!psx_scheduler_top_level_resume_active()) {
            cpu->pc = 0;
        } else if (s.compiled_resume_pc || s.last_check_pc) {
            cpu->pc = s.compiled_resume_pc ? s.compiled_resume_pc : s.last_check_pc;
        }
        restore = true;
    }

    const uint32_t* const saved = before.registers.gpr;
    record->exit_pc = cpu->pc;
    record->exit_reason = uint32_t(reason);
    record->same_thread = restore;
    record->restored = restore || reason == EXC_ESCAPE_SENTINEL;
    record->v0_exit = cpu->gpr[GPR_V0];
    record->v0_saved = saved[GPR_V0];
    record->v1_exit = cpu->gpr[GPR_V1];
    record->v1_saved = saved[GPR_V1];
    record->ra_exit = cpu->gpr[GPR_RA];
    record->ra_saved = saved[GPR_RA];
    record->exit_cycle = psx_cycle_count;

    if (record->restored) {
        // The kernel returns through k0, and code at the return address may see it there.
        const bool keep_k0 = mode == RESTORE_AT_EPC && restore && reason == EXC_ESCAPE_RFE &&
                             !before.nested && same_thread &&
                             before.epc != PSX_EXCEPTION_SENTINEL && at_epc;
        restore_registers(cpu, before.registers, keep_k0);
    }
}

// The handler has made another thread the current one.
void change_thread(CPUState* cpu, const Interrupted& before, uint32_t tcb) {
    const bool host_frames_alive = g_psx_dispatch_depth != 0 || g_call_unit_depth != 0;
    if (s_defers_switches.on() && (before.epc & 0x1FFF0000) && host_frames_alive &&
        before.epc % 4 == 0 && psx_is_dispatchable(before.epc)) {
        restore_registers(cpu, before.registers, false);
        cpu->cop0[COP0_SR] = before.sr;
        cpu->pc = before.epc;
        psx_sched_set_current_tcb(cpu, before.tcb);
        s.deferred = {true, tcb, before.tcb};
        s.compiled_resume_pc = 0;
        debug_server_log_thread_event(31, cpu, before.tcb, tcb, before.epc);
        return;
    }
    debug_server_log_thread_event(30, cpu, before.tcb, tcb, before.epc);
    run_current_thread();
}

}  // namespace

void exceptions::deliver(CPUState* cpu) {
    const uint32_t lines = pending_lines();
    const uint32_t istat = i_stat;
    const uint64_t start_cycle = psx_cycle_count;

    s.last_block_reason = BLOCK_DELIVERED;
    event_ring_record_aux(EVENT_IRQ_DELIVER, 0, s.last_check_pc);
    g_irq_deliver_count++;
    g_vblank_deliver_count += lines >> IRQ_VBLANK & 1;
    g_cdrom_deliver_count += lines >> IRQ_CDROM & 1;
    IrqContextRecord* const record = start_record(cpu, lines);
    ls_note_exception_entry();

    Interrupted before;
    before.nested = g_psx_in_exception;
    g_psx_in_exception = true;
    s.depth++;
    s.taken++;
    g_rfe_escape_pending = 0;

    before.epc = record->epc = choose_epc(cpu);
    before.sr = cpu->cop0[COP0_SR];
    psx_enter_exception(cpu, EXCEPTION_INTERRUPT, before.epc, 0);
    memcpy(before.registers.gpr, cpu->gpr, sizeof before.registers.gpr);
    before.registers.hi = cpu->hi;
    before.registers.lo = cpu->lo;
    before.tcb = psx_sched_current_tcb(cpu);

    run_handler(cpu, handler_behind(cpu, cpu->pc), record);

    const uint32_t tcb = psx_sched_current_tcb(cpu);
    settle_registers(cpu, before, tcb, record);
    count_exception_time(lines, psx_cycle_count - start_cycle);

    g_rfe_escape_pending = 0;
    g_exc_escape_reason = EXC_ESCAPE_NONE;
    if (!(cpu->cop0[COP0_SR] & SR_IEC)) {  // the handler did not return through RFE
        cpu->cop0[COP0_SR] = psx_sr_pop(cpu->cop0[COP0_SR]);
    }
    s.depth -= s.depth > 0;
    g_psx_in_exception = before.nested;
    s.holdoff_until = holdoff_after(istat);
    psx_next_service_cycle = 0;  // a VBlank may have waited for this
    psx_interrupts_need_check();

    if (!before.nested && psx_hle_scheduler_enabled() && before.tcb && tcb && before.tcb != tcb &&
        psx_tcb_state(cpu, tcb) == TCB_STATUS_USED &&
        !overlay_loader_shadow_native_thread_switch_bail()) {
        change_thread(cpu, before, tcb);
    }
}

void exceptions::perform_deferred_switch(CPUState* cpu) {
    const DeferredSwitch change = s.deferred;
    if (!change.target || !change.from || psx_sched_current_tcb(cpu) != change.from) {
        debug_server_log_thread_event(33, cpu, change.from, change.target, 0);
        s.deferred = {};
        return;
    }
    const uint32_t pc = s.last_check_pc;
    if (!can_leave_host_frames(pc) || pc % 4 != 0 || !psx_is_dispatchable(pc) ||
        overlay_loader_shadow_native_thread_switch_bail()) {
        return;
    }
    s.deferred = {};
    psx_save_context_to_tcb(cpu, change.from, pc);
    psx_sched_set_current_tcb(cpu, change.target);
    debug_server_log_thread_event(32, cpu, change.from, change.target, pc);
    run_current_thread();
}

void psx_enter_exception(CPUState* cpu, uint32_t code, uint32_t epc, int in_delay_slot) {
    constexpr uint32_t CODE = 0x7C, IN_DELAY_SLOT = 1u << 31;
    const uint32_t sr = cpu->cop0[COP0_SR];
    cpu->cop0[COP0_CAUSE] = (cpu->cop0[COP0_CAUSE] & ~(CODE | IN_DELAY_SLOT)) | code << 2 |
                            (in_delay_slot ? IN_DELAY_SLOT : 0);
    cpu->cop0[COP0_EPC] = epc;
    cpu->cop0[COP0_SR] = psx_sr_push(sr);
    cpu->pc = sr & SR_BEV ? VECTOR_IN_ROM : VECTOR;
}

uint64_t psx_exception_setjmp_epoch() {
    return s.epoch;
}

uint32_t psx_rfe_mark_escape(uint32_t value) {
    if (g_psx_in_exception) {
        g_rfe_escape_pending = 1;
        if (g_exc_escape_reason != EXC_ESCAPE_SENTINEL) {
            g_exc_escape_reason = EXC_ESCAPE_RFE;
        }
    }
    return value;
}

void psx_rfe_escape(CPUState* cpu) {
    if (!g_psx_in_exception || cpu->pc == PSX_EXCEPTION_SENTINEL) {
        return;
    }
    g_rfe_escape_pending = 0;
    if (g_exc_escape_reason == EXC_ESCAPE_SENTINEL) {
        g_exc_escape_reason = EXC_ESCAPE_RFE;
    }
    overlay_loader_shadow_escape_fixup(s.epoch);
    longjmp(s.handler_exit, EXC_ESCAPE_RFE);
}

void psx_restore_state_escape() {
    if (!g_psx_in_exception) {
        return;
    }
    debug_server_log_restore_event(1, debug_cpu_ptr ? debug_cpu_ptr->pc : 0, 2);
    overlay_loader_shadow_escape_fixup(s.epoch);
    longjmp(s.handler_exit, EXC_ESCAPE_STATE);
}

void psx_exception_longjmp() {
    debug_server_log_restore_event(2, debug_cpu_ptr ? debug_cpu_ptr->pc : 0, 1);
    overlay_loader_shadow_escape_fixup(s.epoch);
    longjmp(s.handler_exit, EXC_ESCAPE_RFE);
}

void psx_snapshot_host_call_begin() {
    s.host_calls++;
}

void psx_snapshot_host_call_end() {
    s.host_calls -= s.host_calls > 0;
}

void psx_snapshot_host_call_reset() {
    s.host_calls = 0;
}

uint32_t psx_snapshot_host_call_depth() {
    return s.host_calls;
}

void psx_snapshot_host_call_restore(uint32_t depth) {
    s.host_calls = depth;
}

uint32_t psx_irq_resume_context_snapshot_site() {
    return uint32_t(g_cosim_dirty_pump_site);
}

uint32_t psx_irq_resume_context_snapshot_pc() {
    return g_dirty_safe_resume_pc;
}

int psx_irq_resume_context_snapshot_safe_at(uint32_t pc) {
    if (s.host_calls || s.deferred.pending || psx_mod_function_entry_active()) {
        return 0;
    }
    return can_leave_host_frames(pc);
}

int psx_irq_resume_context_snapshot_safe() {
    return psx_irq_resume_context_snapshot_safe_at(g_dirty_safe_resume_pc);
}

void exceptions_resync_after_restore() {
    psx_interrupts_need_check();
    g_psx_in_exception = false;
    s.depth = 0;
    s.deferred = {};
    s.holdoff_until = 0;
    g_exc_escape_reason = EXC_ESCAPE_NONE;
    g_rfe_escape_pending = 0;
    psx_irq_clear_resume_latches();
    s.passes.since_vblank = 0;
    s.next_maintenance = 0;
    s.passes.total = 0;
    s.passes.maintenance = 0;
    g_dirty_safe_resume_pc = 0;
    g_cosim_dirty_pump_site = PUMP_NONE;
    g_ls_suppress_record = 0;
}

void exceptions_reset() {
    exceptions_resync_after_restore();
    g_psx_dispatch_depth = 0;
    s.last_block_reason = BLOCK_NONE_YET;
    s.last_istat = 0;
}

void interrupts_log_last_vblank_irqctx(const char* tag) {
    const uint64_t kept = g_irqctx_seq < IRQCTX_RING_SIZE ? g_irqctx_seq : IRQCTX_RING_SIZE;
    for (uint64_t back = 1; back <= kept; back++) {
        const IrqContextRecord& r = g_irqctx_ring[(g_irqctx_seq - back) % IRQCTX_RING_SIZE];
        if (r.vblank_pending) {
            fprintf(stderr,
                    "tessarune: rb irqctx %s vb seq=%llu cyc=%llu restored=%u same_thr=%u "
                    "reason=%u exit_pc=%08x epc=%08x v0_exit=%08x v0_saved=%08x v1_exit=%08x "
                    "v1_saved=%08x\n",
                    tag ? tag : "?", static_cast<unsigned long long>(r.sequence),
                    static_cast<unsigned long long>(r.cycle), r.restored, r.same_thread,
                    r.exit_reason, r.exit_pc, r.epc, r.v0_exit, r.v0_saved, r.v1_exit, r.v1_saved);
            return;
        }
    }
}
