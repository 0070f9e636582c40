#include "gpu/dma_history.h"

#include <algorithm>

#include "cdrom/cdrom_trace.h"
#include "core/memory/memory_bus.h"
#include "core/time/cycles.h"
#include "core/time/frame_count.h"
#include "gpu/dma.h"
#include "guest/dispatch_state.h"
#include "support/c_results.h"

namespace {

template <typename Entry, uint32_t Size>
struct Ring {
    Entry entries[Size];
    uint64_t total;

    Entry& next() { return entries[total++ % Size]; }
    void clear() { total = 0; }
};

constexpr uint32_t DISC_DATA = 65536;

struct DiscData {
    int32_t lba;
    uint32_t address, bytes;
};

struct {
    Ring<DmaTraceEntry, DMA_TRACE_ENTRIES> trace;
    Ring<DmaCdromEntry, DMA_CDROM_ENTRIES> cdrom;
    DmaCdromEntry open;  // the transfer that runs
    bool is_open;
    Ring<DiscData, DISC_DATA> disc_data;
    Ring<DmaHoldEntry, DMA_HOLD_ENTRIES> holds;
    DmaHoldTotals hold_totals;
    DmaWalkStats walks;
    uint64_t walk_start_cycle;
    uint32_t walk_polls;
} s;

DmaCdromMoment moment(const CdromDebugState& drive) {
    return {.frame = uint32_t(s_frame_count),
            .dicr = dma_get_dicr(),
            .i_stat = i_stat,
            .sector_position = drive.data_pos,
            .data_waits = drive.data_waits};
}

void note_walk(const DmaListWalk* walk) {
    DmaWalkStats& walks = s.walks;
    walks.last_nodes = walk->nodes;
    walks.last_steps = walk->steps;
    walks.last_cycles = psx_cycle_count - s.walk_start_cycle;
    walks.max_nodes = std::max(walks.max_nodes, walks.last_nodes);
    walks.max_steps = std::max(walks.max_steps, walks.last_steps);
    walks.max_cycles = std::max(walks.max_cycles, walks.last_cycles);
}

}  // namespace

uint64_t dma_debug_get_trace(const DmaTraceEntry** ring) {
    *ring = s.trace.entries;
    return s.trace.total;
}

uint64_t dma_debug_get_cdrom_history(const DmaCdromEntry** ring) {
    *ring = s.cdrom.entries;
    return s.cdrom.total;
}

void dma_debug_clear_trace() {
    s.trace.clear();
}

void dma_debug_clear_cdrom_history() {
    s.cdrom.clear();
    s.is_open = false;
}

void dma_debug_get_gpu_hold(DmaHoldTotals* totals, const DmaHoldEntry** ring) {
    set_result(totals, s.hold_totals);
    set_result(ring, s.holds.entries);
}

void dma_debug_get_gpu_ot_stats(DmaWalkStats* stats) {
    *stats = s.walks;
    stats->active = dma_gpu_linked_list_active();
}

uint32_t cd_dma_log_get_total() {
    return uint32_t(s.disc_data.total);
}

void cd_dma_log_get_entry(uint32_t index, int32_t* lba, uint32_t* address, uint32_t* bytes) {
    const uint32_t total = cd_dma_log_get_total();
    if (index >= total || total - index > DISC_DATA) {
        *lba = -1;
        return;
    }
    const DiscData& data = s.disc_data.entries[index % DISC_DATA];
    *lba = data.lba;
    *address = data.address;
    *bytes = data.bytes;
}

void dma_history_trace(const DmaTraceEntry* entry) {
    const uint64_t sequence = s.trace.total;
    DmaTraceEntry& kept = s.trace.next();
    kept = *entry;
    kept.sequence = sequence;
    kept.frame = uint32_t(s_frame_count);
    kept.i_stat_after = i_stat;
    kept.function = g_debug_current_func_addr;
    kept.store_pc = g_debug_last_store_pc;
}

void dma_history_cdrom_start(uint32_t address, uint32_t words, uint32_t bcr, uint32_t chcr) {
    CdromDebugState drive;
    cdrom_debug_snapshot(&drive);
    s.open = {.sequence = s.cdrom.total,
              .start = moment(drive),
              .end = {},
              .start_address = address,
              .address = address,
              .words = words,
              .moved = 0,
              .bcr = bcr,
              .chcr = chcr,
              .dpcr = dma_get_dpcr(),
              .function = g_debug_current_func_addr,
              .store_pc = g_debug_last_store_pc,
              .lba = drive.delivered_lba,
              .sector_size = drive.data_length,
              .mode = drive.mode,
              .completed = 0,
              .first_words = {},
              .last_words = {}};
    s.is_open = true;
}

void dma_history_cdrom_word(uint32_t address, uint32_t word) {
    DmaCdromEntry& open = s.open;
    if (open.moved < DMA_KEPT_WORDS) {
        open.first_words[open.moved] = word;
    }
    open.last_words[open.moved % DMA_KEPT_WORDS] = word;
    open.address = address + 4;
    ++open.moved;
}

void dma_history_cdrom_end(int completed) {
    if (!s.is_open) {
        return;
    }
    CdromDebugState drive;
    cdrom_debug_snapshot(&drive);
    s.open.end = moment(drive);
    s.open.completed = uint8_t(completed);
    s.cdrom.next() = s.open;
    s.is_open = false;
}

void dma_history_log_disc_data(int32_t lba, uint32_t address, uint32_t bytes) {
    if (lba >= 0) {
        s.disc_data.next() = {lba, address, bytes};
    }
}

void dma_history_hold(const DmaHoldEntry* entry) {
    DmaHoldTotals& totals = s.hold_totals;
    totals.holds++;
    totals.cycles += entry->cycles;
    totals.host_us += entry->host_us;
    totals.steps += entry->steps;
    totals.iterations += entry->iterations;
    if (entry->in_exception) {
        totals.exception_holds++;
        totals.exception_cycles += entry->cycles;
        totals.exception_host_us += entry->host_us;
    }
    const uint64_t sequence = s.holds.total;
    DmaHoldEntry& kept = s.holds.next();
    kept = *entry;
    kept.sequence = sequence;
    kept.frame = uint32_t(s_frame_count);
}

void dma_history_walk_start(int dropped) {
    if (dropped) {
        s.walks.restarts++;
        return;
    }
    s.walks.starts++;
    s.walks.initiator_pc = g_debug_last_store_pc;
    s.walk_start_cycle = psx_cycle_count;
    s.walk_polls = 0;
}

void dma_history_walk_end(const DmaListWalk* walk) {
    s.walks.completions++;
    note_walk(walk);
}

void dma_history_walk_cancel(const DmaListWalk* walk, uint32_t chcr) {
    note_walk(walk);
    s.walks.recent_cancels[s.walks.cancels++ % DMA_KEPT_CANCELS] = {
        .store_pc = g_debug_last_store_pc,
        .chcr = chcr,
        .nodes = walk->nodes,
        .steps = walk->steps,
        .cycles = uint32_t(std::min<uint64_t>(s.walks.last_cycles, UINT32_MAX)),
        .polls = s.walk_polls};
}

void dma_history_poll(int in_walk) {
    s.walks.polls++;
    s.walks.polls_in_walk += in_walk != 0;
    s.walk_polls += in_walk != 0;
}

void dma_history_reset() {
    dma_debug_clear_trace();
    dma_debug_clear_cdrom_history();
}
