#include "debug/freeze_dump.h"

#include <atomic>
#include <ctime>

#include "core/code/run_records.h"
#include "core/cpu/exceptions.h"
#include "core/cpu/interpreter.h"
#include "core/memory/memory_bus.h"
#include "core/time/cycles.h"
#include "core/time/frame_count.h"
#include "debug/frame_history.h"
#include "debug/guest_peeks.h"
#include "debug/hooks.h"
#include "debug/report_file.h"
#include "debug/server.h"
#include "frontend/frame_pacing.h"
#include "frontend/picture/software_present.h"
#include "guest/dispatch_state.h"
#include "input/serial_port.h"
#include "input/serial_trace.h"
#include "support/c_results.h"

// Tools compare dumps as text, so members, their order and their layout stay as they are.

namespace {

using ULL = unsigned long long;

char s_backend[32] = "ver-azuzira";

void write_header(ReportFile& file) {
    uint64_t checks, holdoff, taken, blocked;
    uint32_t checks_since_vblank, in_exception, card_active;
    psx_get_freeze_diag(&checks, &checks_since_vblank, &in_exception, &holdoff, &taken, &blocked);
    int irq_pending, countdown;
    uint16_t stat, ctrl;
    sio_get_freeze_diag(&irq_pending, &countdown, &stat, &ctrl, &card_active);

    file.format(
        "{\n  \"backend\":\"%s\",\n  \"wall_clock_epoch\":%lld,\n  \"frame_count\":%llu,\n"
        "  \"psx_cycle_count\":%llu,\n  \"current_func\":\"0x%08X\",\n"
        "  \"last_store_pc\":\"0x%08X\",\n  \"total_checks\":%llu,\n  \"dispatch_count\":%u,\n"
        "  \"in_exception\":%d,\n  \"exception_entries\":%llu,\n"
        "  \"exception_reentry_blocks\":%llu,\n",
        s_backend, static_cast<long long>(std::time(nullptr)), ULL(s_frame_count),
        ULL(psx_get_cycle_count()), g_debug_current_func_addr, g_debug_last_store_pc, ULL(checks),
        checks_since_vblank, int(in_exception), ULL(taken), ULL(blocked));
    file.format(
        "  \"sio_stat\":\"0x%04X\",\n  \"sio_ctrl\":\"0x%04X\",\n  \"sio_card_active\":%d,\n"
        "  \"i_stat\":\"0x%08X\",\n  \"i_mask\":\"0x%08X\",\n  \"mc_max_state\":%d,\n"
        "  \"tx_writes\":%d,\n",
        stat, ctrl, int(card_active), i_stat, i_mask, g_sio_counters.max_card_state,
        int(g_sio_counters.writes));
    file.format(
        "  \"dirty_ram_blocks\":%llu,\n  \"dirty_ram_insns\":%llu,\n"
        "  \"dirty_pump_max_gap_insns\":%llu,\n  \"dirty_pump_count\":%llu,\n"
        "  \"tcp_send_stall_ms\":%llu,\n  \"tcp_clients_dropped\":%u,\n"
        "  \"bail_first\":%llu,\n  \"bail_resolved\":%llu,\n  \"bail_flattened\":%llu,\n"
        "  \"bail_anomaly\":%llu,\n  \"present_slow_count\":%u,\n"
        "  \"present_vsync_disabled\":%d,\n",
        ULL(g_dirty_ram_blocks_run), ULL(g_dirty_ram_insns_run), ULL(g_dirty_pump_max_gap_insns),
        ULL(g_dirty_pump_count), ULL(debug_server_get_tcp_stall_ms()), debug_server_get_tcp_drops(),
        ULL(g_psx_bail_first), ULL(g_psx_bail_resolved), ULL(g_psx_bail_flattened), 0ULL,
        g_present_slow_count, g_present_vsync_disabled);
    file.text("  \"wedge_kind\":4,\n  \"wedge_kind_name\":\"fatal\",\n");
}

void write_interpreted_run(ReportFile& file) {
    const DirtyRamBlock& block = g_dirty_ram_block_log;
    if (g_dirty_ram_block_log_seq != 0) {
        file.format(
            "{\"seq\":%llu,\"target\":\"0x%08X\",\"ra\":\"0x%08X\",\"a0\":\"0x%08X\","
            "\"a1\":\"0x%08X\",\"a2\":\"0x%08X\",\"a3\":\"0x%08X\",\"t0\":\"0x%08X\","
            "\"t1\":\"0x%08X\",\"sp\":\"0x%08X\",\"frame\":%u}",
            ULL(block.sequence), block.target, block.ra, block.a[0], block.a[1], block.a[2],
            block.a[3], block.t[0], block.t[1], block.sp, block.frame);
    }
}

// The most entries that each ring may bring, and the rings. Only the debug server keeps most of
// them, and no thread samples the heartbeat.
void write_rings(ReportFile& file) {
    file.text(
        "  \"caps\":{\"wtrace_all\":262144,\"wtrace\":65536,\"frames\":3600,\"sio_pc\":65536,"
        "\"thread\":65536,\"restore\":65536,\"fn_entry\":65536,\"dirty_block\":262144},\n"
        "  \"heartbeat_ring\":[\n  ],\n"
        "  \"wtrace_all\":[],\n  \"wtrace\":[],\n  \"frame_history\":");
    write_frame_history(file, 3600);
    file.text(
        ",\n  \"sio_pc_trace\":[],\n"
        "  \"thread_trace\":[],\n  \"restore_trace\":[],\n  \"fn_entry\":[],\n"
        "  \"dirty_block\":[");
    write_interpreted_run(file);
    file.text("],\n  \"main_stack\":[]\n,\n");
}

void write_cpu(ReportFile& file) {
    static const CPUState NONE = {};
    const CPUState& cpu = debug_cpu_ptr ? *debug_cpu_ptr : NONE;
    const uint32_t sr = cpu.cop0[COP0_SR];
    file.format(
        "  \"cpu\":{\"pc\":\"0x%08X\",\"hi\":\"0x%08X\",\"lo\":\"0x%08X\",\"sr\":\"0x%08X\","
        "\"cause\":\"0x%08X\",\"epc\":\"0x%08X\",\"iec\":%u,\"im2\":%u,\"gpr\":[",
        cpu.pc, cpu.hi, cpu.lo, sr, cpu.cop0[COP0_CAUSE], cpu.cop0[COP0_EPC], sr & 1, sr >> 10 & 1);
    write_registers(file, &cpu);
    file.text("]},\n  \"scratchpad\":\"");
    if (const uint8_t* scratchpad = memory_get_scratchpad_ptr()) {
        file.hex(scratchpad, PSX_SCRATCHPAD_BYTES);
    }
    file.text("\",\n  \"ram_peeks\":{");
    write_memory_peeks(file, &cpu);
    file.text("}\n}\n");
}

}  // namespace

void freeze_heartbeat_start(const char* backend) {
    if (backend && *backend) {
        copy_text(s_backend, backend);
    }
}

void freeze_heartbeat_fatal_dump() {
    static std::atomic<bool> written;
    if (written.exchange(true)) {
        return;
    }
    constexpr unsigned NUMBER = 0;  // there is one dump in a run
    FileName path;
    path.format("psx_freeze_dump_%s_%lld_%u.json", s_backend,
                static_cast<long long>(std::time(nullptr)), NUMBER);
    ReportFile file(path.c_str());
    write_header(file);
    write_rings(file);
    write_cpu(file);
    file.save();
}
