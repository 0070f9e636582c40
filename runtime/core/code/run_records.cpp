#include "core/code/run_records.h"

#include <cstdlib>

uint64_t g_dirty_ram_blocks_run;
uint64_t g_dirty_ram_native_handoffs;
uint64_t g_dirty_pump_max_gap_insns;
uint64_t g_dirty_pump_count;
uint64_t g_dirty_window_dispatches;
uint64_t g_dirty_ram_guard_yields;
uint64_t g_dirty_ram_unsupported_midblock;
DirtyRamStop g_dirty_ram_last_unsupported;
DirtyRamBlock g_dirty_ram_block_log;
uint64_t g_dirty_ram_block_log_seq;
DirtyRamTransfer g_dirty_ram_flow_log;
uint64_t g_dirty_ram_flow_log_seq;
uint32_t g_psx_last_block;
uint64_t g_pczero_count;
MissingPc g_pczero_first;

static DirtyRamPcEntry* s_pc_table;

DirtyRamPcEntry* dirty_ram_pc_entry(uint32_t phys) {
    constexpr uint32_t MAX_PROBES = 128;
    if (!s_pc_table) {
        s_pc_table = static_cast<DirtyRamPcEntry*>(
            std::calloc(DIRTY_RAM_PC_TABLE_SIZE, sizeof(DirtyRamPcEntry)));
    }
    for (uint32_t i = 0; s_pc_table && i < MAX_PROBES; i++) {
        DirtyRamPcEntry& entry = s_pc_table[(phys * 227761u + i) % DIRTY_RAM_PC_TABLE_SIZE];
        if (entry.pc == phys || entry.pc == 0) {
            entry.pc = phys;
            return &entry;
        }
    }
    return nullptr;
}

const DirtyRamPcEntry* dirty_ram_pc_table(void) {
    return s_pc_table;
}
