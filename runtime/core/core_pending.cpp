// Answers of the core modules that are being written.
#include "core/cycle_scale.h"
#include "core/cycles.h"
#include "core/exceptions.h"
#include "core/fibers.h"
#include "core/frozen_time.h"
#include "core/guest_console.h"
#include "core/idle_skip.h"
#include "core/instruction_cache.h"
#include "core/interrupts.h"
#include "core/load_timing.h"
#include "core/memory_bus.h"
#include "core/port_access.h"
#include "core/root_counters.h"
#include "core/scheduler.h"
#include "core/traps.h"
#include "core/unit_latency.h"
#include "core/vsync_fast_path.h"

PsxLoadGates g_psx_load_gates;
PsxChargeGates g_psx_charge_gates;
uint32_t g_psx_gcs_recip_q16 = 0x10000;
uint32_t g_psx_gcs_frac;
uint32_t g_psx_gcs_batch;
void psx_guest_cycle_scale_set(uint32_t) {}
uint32_t psx_guest_cycle_scale_config() {
    return {};
}
uint32_t psx_guest_cycle_scale() {
    return {};
}
void psx_guest_cycle_scale_set_gated(int) {}
void psx_guest_cycle_scale_gate_open(int) {}
uint32_t psx_mod_guest_cycle_scale() {
    return {};
}
int psx_mod_set_guest_cycle_scale_gate(int) {
    return {};
}
int psx_guest_cycle_scale_ram_gate_add(uint32_t, uint32_t, uint32_t, uint32_t) {
    return {};
}
void psx_guest_cycle_scale_ram_gate_clear() {}
void psx_guest_cycle_scale_set_ram_reader(uint32_t (*)(uint32_t address, uint32_t size)) {}
void psx_guest_cycle_scale_vblank() {}
void psx_guest_cycle_scale_snapshot(uint32_t[3]) {}
void psx_guest_cycle_scale_restore(const uint32_t[3]) {}
uint64_t psx_cycle_count;
uint64_t psx_next_service_cycle;
int32_t psx_in_device_service;
uint32_t g_psx_cyc_batch;
uint32_t g_psx_cyc_batch_limit;
int32_t g_psx_cyc_bb_defer;
void psx_cpu_charge(uint32_t) {}
void psx_cyc_charge_slow(uint32_t) {}
void psx_cyc_batch_commit() {}
void psx_advance_cycles(uint32_t) {}
void psx_advance_cycles_slow(uint32_t) {}
void psx_devices_service_to_now() {}
void psx_devices_recompute_deadline() {}
void psx_devices_mmio_sync(uint32_t) {}
uint64_t psx_cycles_unserviced() {
    return {};
}
uint32_t psx_idle_cycles_to_next_observable_event() {
    return {};
}
void psx_cycles_reset_for_boot() {}
void psx_event_step_conservative_env_init() {}
void psx_cycles_resync_after_restore(CPUState*, int) {}
int psx_cycle_replay_begin(uint64_t) {
    return {};
}
uint64_t psx_cycle_replay_end() {
    return {};
}
uint32_t psx_cycle_sample_period;
void (*psx_cycle_sample_hook)(uint64_t now, uint32_t periods);
void psx_check_interrupts(CPUState*) {}
void psx_check_interrupts_at(CPUState*, uint32_t) {}
int32_t g_psx_quiet_checks;
void psx_interrupts_need_check() {}
void psx_check_interrupts_dispatch_entry(CPUState*, uint32_t) {}
int psx_interrupts_checked_at_current_cycle(uint32_t) {
    return {};
}
int psx_interrupt_delivery_needed(const CPUState*) {
    return {};
}
void psx_irq_arm_compiled_resume_pc(uint32_t) {}
void psx_irq_clear_resume_latches() {}
uint32_t psx_last_irq_check_pc() {
    return {};
}
uint32_t psx_compiled_irq_resume_pc() {
    return {};
}
uint64_t psx_last_irq_check_cycle() {
    return {};
}
uint32_t g_async_rfe_resume_pc;
int psx_get_in_exception() {
    return {};
}
uint64_t psx_exception_setjmp_epoch() {
    return {};
}
int g_exc_escape_reason;
int g_rfe_escape_pending;
uint32_t psx_rfe_mark_escape(uint32_t) {
    return {};
}
void psx_rfe_escape_check(CPUState*) {}
void psx_restore_state_escape() {}
void psx_exception_longjmp() {
    __builtin_trap();
}
void psx_snapshot_host_call_begin() {}
void psx_snapshot_host_call_end() {}
void psx_snapshot_host_call_reset() {}
uint32_t psx_snapshot_host_call_depth() {
    return {};
}
void psx_snapshot_host_call_restore(uint32_t) {}
uint32_t psx_irq_resume_context_snapshot_site() {
    return {};
}
uint32_t psx_irq_resume_context_snapshot_pc() {
    return {};
}
int psx_irq_resume_context_snapshot_safe_at(uint32_t) {
    return {};
}
int psx_irq_resume_context_snapshot_safe() {
    return {};
}
void exceptions_reset() {}
void exceptions_resync_after_restore() {}
void exceptions_note_vblank() {}
uint64_t g_irq_deliver_count, g_vblank_deliver_count, g_cdrom_deliver_count;
uint64_t g_psx_bail_anomaly;
uint64_t g_exc_cycles_total, g_exc_exits_total;
uint64_t g_exc_src_deliveries[EXC_SOURCES];
uint64_t g_exc_src_cycles[EXC_SOURCES];
uint64_t g_nestgate_depth, g_nestgate_rfepend, g_nestgate_escreason, g_nestgate_iec;
IrqContextRecord g_irqctx_ring[IRQCTX_RING_SIZE];
uint64_t g_irqctx_seq;
void interrupts_log_last_vblank_irqctx(const char*) {}
uint64_t psx_interrupt_total_checks() {
    return {};
}
uint32_t psx_interrupt_fast_maintenance() {
    return {};
}
void psx_get_freeze_diag(uint64_t*, uint32_t*, uint32_t*, uint64_t*, uint64_t*, uint64_t*) {}
void psx_interrupt_delivery_diag(uint64_t*, uint64_t*, uint64_t*, uint64_t*, uint64_t*, uint64_t*) {
}
void psx_interrupt_check_path_diag(uint64_t*, uint64_t*, uint64_t*, uint64_t*, uint64_t*,
                                   uint64_t*) {}
PsxFiber* psx_fiber_convert_thread() {
    return {};
}
PsxFiber* psx_fiber_current() {
    return {};
}
PsxFiber* psx_fiber_create(size_t, void (*)(void*), void*) {
    return {};
}
void psx_fiber_switch(PsxFiber*) {}
void psx_fiber_destroy(PsxFiber*) {}
void psx_fiber_landed_on(PsxFiber*) {}
int g_psx_guest_time_frozen;
int g_psx_render_pass_active;
int psx_cycle_freeze_begin(PsxFrozenTime*, uint64_t, void (*)(void)) {
    return {};
}
void psx_cycle_freeze_end(const PsxFrozenTime*) {}
int psx_cycle_uncharged_begin(PsxFrozenTime*, uint64_t) {
    return {};
}
uint64_t psx_cycle_uncharged_counted() {
    return {};
}
int psx_cycle_uncharged_end(const PsxFrozenTime*) {
    return {};
}
void psx_frozen_time_at_deadline() {}
void psx_guest_tty_putchar(int) {}
void psx_guest_tty_reset() {}
uint32_t psx_guest_tty_snapshot(char*, uint32_t, uint64_t*) {
    return {};
}
int g_idle_skip_enabled = -1;
int g_idle_skip_ext = -1;
int g_idle_note_suppress;
int psx_idle_skip_is_enabled() {
    return {};
}
void psx_idle_note_check(CPUState*, uint32_t) {}
void psx_idle_skip_set_store_counter_sites(const uint32_t*, int) {}
void psx_idle_skip_set_audited_only(int) {}
void psx_idle_skip_set_host_writer(void (*)(uint32_t address, uint32_t value)) {}
void psx_idle_skip_set_store_tracker(int32_t*, const uint32_t*, const uint32_t*) {}
void psx_idle_skip_reset() {}
uint64_t g_idle_skip_count, g_idle_skip_cycles;
uint32_t g_idle_skip_last_pc, g_idle_skip_last_quantum;
uint32_t g_psx_icache_tv[PSX_ICACHE_SLOTS];
void psx_icache_reset() {}
int psx_icache_enabled() {
    return {};
}
void psx_icache_fetch_miss(CPUState*, uint32_t) {}
void psx_icache_isc_store(uint32_t, uint32_t, uint32_t) {}
int psx_icache_shadow_record_begin() {
    return {};
}
int psx_icache_shadow_replay_begin() {
    return {};
}
void psx_icache_shadow_replay_end() {}
void psx_icache_shadow_abort() {}
uint32_t g_psx_vblank_cycles = PSX_VBLANK_CYCLES_NTSC;
uint64_t g_vblank_raise_count;
void psx_irq_raise(uint32_t, uint32_t) {}
void psx_irq_refresh_cause_ip2() {}
void psx_irq_set_cause_ptr(uint32_t*) {}
void interrupt_write_mask_masked(uint32_t, uint32_t, uint32_t) {}
void interrupts_init() {}
void interrupts_resync_after_restore() {}
void interrupts_advance_cycles(uint32_t) {}
void interrupts_service_scheduled_events() {}
uint32_t interrupts_cycles_to_vblank() {
    return {};
}
void interrupts_release_held_vblank() {}
uint32_t interrupts_get_cycles_since_vblank() {
    return {};
}
void interrupts_set_cycles_since_vblank(uint32_t) {}
uint32_t cycles_to_next_event() {
    return {};
}
void psx_set_midframe_audio_pump(void (*)(void)) {}
uint32_t psx_spu_sample_event_cycles_to_next() {
    return {};
}
void psx_spu_sample_event_service() {}
SpuSampleEventStats g_spu_sample_events;
uint64_t interrupts_cosim_hash(uint64_t) {
    return {};
}
void interrupts_cosim_dump(uint32_t*, uint32_t*) {}
int g_psx_load_delay = -1;
int psx_load_delay_read_switch() {
    return {};
}
void psx_cyc_readmem(CPUState*, uint32_t, uint32_t, uint32_t, uint32_t) {}
void psx_cyc_load_timing(CPUState*, uint32_t, uint32_t, uint32_t, uint32_t) {}
void psx_cyc_load_word_timing_only(CPUState*, uint32_t, uint32_t, uint32_t) {}
uint32_t psx_cyc_load_word_slow(CPUState*, uint32_t, uint32_t, uint32_t) {
    return {};
}
uint32_t psx_cyc_load_half_slow(CPUState*, uint32_t, uint32_t, uint32_t) {
    return {};
}
uint32_t psx_cyc_load_byte(CPUState*, uint32_t, uint32_t, uint32_t) {
    return {};
}
uint32_t psx_cyc_lwc2_read(CPUState*, uint32_t) {
    return {};
}
uint8_t g_psx_ram[PSX_RAM_CAPACITY + 4];
uint32_t g_psx_ram_size = PSX_RAM_BYTES_CONSOLE;
uint32_t g_psx_ram_mask = PSX_RAM_BYTES_CONSOLE - 1;
uint8_t* memory_get_ram_ptr() {
    return {};
}
uint8_t* memory_get_scratchpad_ptr() {
    return {};
}
const uint8_t* memory_get_bios_rom_ptr() {
    return {};
}
uint32_t memory_get_ram_bytes() {
    return {};
}
uint32_t memory_get_bios_checksum() {
    return {};
}
void memory_init(const char*) {}
void memory_set_sr_ptr(const uint32_t*) {}
uint32_t memory_get_sr() {
    return {};
}
int psx_mod_set_main_ram_8mb(int) {
    return {};
}
void psx_ram_reset_size_request() {}
void psx_ram_apply_size_request() {}
int psx_ram_8mb_active() {
    return {};
}
void memory_clear_low_boot_scratch() {}
uint32_t psx_read_word(uint32_t) {
    return {};
}
uint32_t psx_read_half(uint32_t) {
    return {};
}
uint32_t psx_read_byte(uint32_t) {
    return {};
}
void psx_write_word(uint32_t, uint32_t) {}
void psx_write_half(uint32_t, uint32_t) {}
void psx_write_byte(uint32_t, uint32_t) {}
void psx_host_write_word(uint32_t, uint32_t) {}
void psx_host_write_half(uint32_t, uint32_t) {}
void psx_host_write_byte(uint32_t, uint32_t) {}
uint32_t psx_guest_read_word(uint32_t) {
    return {};
}
uint32_t psx_guest_read_half(uint32_t) {
    return {};
}
uint32_t psx_guest_read_byte(uint32_t) {
    return {};
}
uint32_t psx_peek_word_untraced(uint32_t) {
    return {};
}
int psx_peek_word(uint32_t, uint32_t*) {
    return {};
}
uint32_t i_stat;
uint32_t i_mask;
uint32_t g_debug_last_store_pc;
uint32_t g_dma_initiator_pc;
uint64_t g_guest_store_count;
uint64_t g_mmio_access_count;
uint64_t g_vblank_ack_count;
uint64_t g_kseg2_ignored_reads, g_kseg2_ignored_writes;
uint64_t g_io_openbus_reads, g_io_openbus_writes;
int32_t g_shadow_mmio_watch;
uint64_t g_shadow_mmio_hits;
int32_t g_psx_track_last_store;
uint32_t g_guest_last_store_addr, g_guest_last_store_val;
const ImaskTraceEntry* memory_get_imask_trace(uint32_t*, uint64_t*) {
    return {};
}
uint64_t memory_get_imask_bit7_set_count() {
    return {};
}
uint64_t memory_get_imask_bit7_clear_count() {
    return {};
}
uint32_t mmio_read32(uint32_t) {
    return {};
}
uint32_t mmio_read16(uint32_t) {
    return {};
}
uint32_t mmio_read8(uint32_t) {
    return {};
}
void mmio_write32(uint32_t, uint32_t) {}
void mmio_write16(uint32_t, uint32_t) {}
void mmio_write8(uint32_t, uint32_t) {}
void render_pass_mmio_write(uint32_t, uint32_t, uint32_t) {}
void ports_reset() {}
uint32_t g_psx_hblank_cycles = 2146;
uint64_t g_timer_irq_fired[3];
void timers_init() {}
uint32_t timers_read(uint32_t) {
    return {};
}
void timers_write(uint32_t, uint32_t) {}
void timers_advance(uint32_t) {}
uint32_t timers_cycles_to_irq(uint32_t) {
    return {};
}
void timers_get_snapshot(TimersSnapshot*) {}
void timers_set_snapshot(const TimersSnapshot*) {}
void timers_get_debug(uint32_t, uint32_t*, uint32_t*, uint32_t*, uint64_t*) {}
void psx_scheduler_run(CPUState*) {}
void psx_scheduler_escape(uint32_t, uint32_t, uint32_t) {
    __builtin_trap();
}
void psx_scheduler_resume_at(uint32_t) {
    __builtin_trap();
}
int psx_scheduler_top_level_resume_active() {
    return {};
}
void psx_scheduler_top_level_resume_clear() {}
void psx_request_return_to_lobby() {}
int psx_return_to_lobby_requested() {
    return {};
}
void psx_clear_return_to_lobby() {}
int psx_hle_scheduler_enabled() {
    return {};
}
void psx_hle_scheduler_set_default(int) {}
uint32_t psx_sched_current_tcb(const CPUState*) {
    return {};
}
void psx_sched_set_current_tcb(CPUState*, uint32_t) {}
int psx_tcb_is_valid(const CPUState*, uint32_t) {
    return {};
}
uint32_t psx_tcb_state(const CPUState*, uint32_t) {
    return {};
}
void psx_save_context_to_tcb(CPUState*, uint32_t, uint32_t) {}
void psx_sched_save_context(CPUState*, uint32_t, uint32_t) {}
uint32_t psx_restore_context_from_tcb(CPUState*, uint32_t) {
    return {};
}
int psx_is_dispatchable(uint32_t) {
    return {};
}
int psx_sched_change_thread(CPUState*, uint32_t) {
    return {};
}
SchedEscapeRecord g_sched_escape_ring[SCHED_RING_SIZE];
uint32_t g_sched_escape_seq;
ThreadContextRecord g_thread_ctx_ring[SCHED_RING_SIZE];
uint32_t g_thread_ctx_ring_seq;
int psx_syscall(CPUState*, uint32_t) {
    return {};
}
void psx_break(CPUState*, uint32_t, uint32_t) {
    __builtin_trap();
}
void psx_arith_overflow(CPUState*) {
    __builtin_trap();
}
void psx_unaligned_access(CPUState*, uint32_t, uint32_t) {
    __builtin_trap();
}
void trap_crash(const char*) {
    __builtin_trap();
}
void psx_bail_record(uint32_t, uint32_t, uint32_t, uint32_t) {}
void psx_bail_ledger_top(uint32_t*, uint32_t*, uint32_t*, uint32_t*, uint64_t*, uint32_t*) {}
BailFirst g_bail_first;
void psx_ra_tripwire(const CPUState*, uint32_t, uint32_t, uint32_t) {}
RaTripwire g_ra_tripwire;
uint32_t psx_mult_latency_s(uint32_t) {
    return {};
}
uint32_t psx_mult_latency_u(uint32_t) {
    return {};
}
void psx_muldiv_set(CPUState*, uint32_t) {}
void psx_muldiv_stall(CPUState*) {}
uint32_t psx_gte_cmd_latency(uint32_t) {
    return {};
}
void psx_gte_set(CPUState*, uint32_t) {}
void psx_gte_stall(CPUState*) {}
void psx_gte_read(CPUState*, uint32_t) {}
uint32_t g_vsync_query_function;
int psx_vsync_query_hle_run(CPUState*) {
    return {};
}
void psx_vsync_query_hle_configure(uint32_t, uint32_t, uint32_t, uint32_t, uint32_t) {}
void psx_vsync_query_hle_set_enabled(int) {}
void psx_vsync_query_hle_set_horizon_enabled(int) {}
void psx_vsync_query_hle_set_extra_horizon_enabled(int) {}
void psx_vsync_query_hle_set_horizon_any(int) {}
void psx_vsync_query_hle_add_event_horizon_site(uint32_t) {}
void psx_vsync_query_hle_add_extra_event_horizon_site(uint32_t) {}
int psx_vsync_query_hle_stats_json(char*, int) {
    return {};
}
void psx_vsync_query_hle_horizon_totals(uint64_t*, uint64_t*) {}
