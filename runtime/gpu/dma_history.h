// What DMA did lately: every start, end and change of the interrupt register, every transfer from
// the disc, and the GPU's ordering tables. DMA records, the debug server reads; it never changes
// the console. Rings hold entry n at n modulo their size. Emulation thread only.
#pragma once

#include <stdint.h>

#include "gpu/dma_list.h"
#include "support/c_linkage.h"

enum { DMA_TRACE_ENTRIES = 16384, DMA_CDROM_ENTRIES = 8192, DMA_HOLD_ENTRIES = 4096 };
enum { DMA_TRACE_START = 'S', DMA_TRACE_COMPLETE = 'C', DMA_TRACE_WRITE = 'W' };

typedef struct DmaTraceEntry {
    uint64_t sequence;
    uint32_t frame;
    uint32_t kind;
    int32_t channel;                // -1 for a register write
    uint32_t words;                 // of a start
    uint32_t address, value, mask;  // of a register write
    uint32_t madr, bcr, chcr, dpcr;
    uint32_t dicr_before, dicr_after;
    uint32_t i_stat_before, i_stat_after;
    uint32_t function, store_pc;  // guest code
    uint32_t unused;
} DmaTraceEntry;

// The drive and the interrupt registers at one end of a transfer.
typedef struct DmaCdromMoment {
    uint32_t frame, dicr, i_stat;
    int32_t sector_position;  // in the drive's data buffer
    int32_t data_waits;
} DmaCdromMoment;

enum { DMA_KEPT_WORDS = 16 };

typedef struct DmaCdromEntry {
    uint64_t sequence;
    DmaCdromMoment start, end;
    uint32_t start_address, address;
    uint32_t words, moved;
    uint32_t bcr, chcr, dpcr;
    uint32_t function, store_pc;
    int32_t lba, sector_size;
    uint8_t mode;  // of the drive
    uint8_t completed;
    uint32_t first_words[DMA_KEPT_WORDS];
    uint32_t last_words[DMA_KEPT_WORDS];  // word n of the transfer at n modulo 16
} DmaCdromEntry;

// How long the CPU stood still for ordering tables.
typedef struct DmaHoldTotals {
    uint64_t holds, cycles, host_us, steps, iterations;
    uint64_t exception_holds, exception_cycles, exception_host_us;  // begun in a handler
} DmaHoldTotals;

typedef struct DmaHoldEntry {
    uint64_t sequence, start_cycle;
    uint32_t cycles, steps, iterations, host_us;
    uint32_t frame, store_pc, madr;
    uint8_t in_exception, walk_active;
} DmaHoldEntry;

typedef struct DmaWalkCancel {
    uint32_t store_pc, chcr, nodes, steps, cycles, polls;
} DmaWalkCancel;

enum { DMA_KEPT_CANCELS = 8 };

typedef struct DmaWalkStats {
    uint64_t starts, restarts, completions, cancels;
    uint64_t polls, polls_in_walk;  // reads of the channel's control register
    uint32_t last_nodes, max_nodes, last_steps, max_steps;
    uint64_t last_cycles, max_cycles;
    DmaWalkCancel recent_cancels[DMA_KEPT_CANCELS];
    uint32_t initiator_pc;
    int32_t active;
} DmaWalkStats;

typedef struct DmaChannelState {
    uint32_t madr, bcr, chcr;
    uint32_t busy;
    uint32_t words, cycles;  // left, and on the way
} DmaChannelState;

typedef struct DmaDebugState {
    uint32_t dpcr, dicr;
    DmaChannelState channels[7];
} DmaDebugState;

PSX_C_BEGIN

// ---- For the debug server. Each ring getter returns how many entries were ever written ----

uint64_t dma_debug_get_trace(const DmaTraceEntry** ring);
uint64_t dma_debug_get_cdrom_history(const DmaCdromEntry** ring);
void dma_debug_clear_trace(void);
void dma_debug_clear_cdrom_history(void);
void dma_debug_get_gpu_hold(DmaHoldTotals* totals, const DmaHoldEntry** ring);  // null: not
void dma_debug_get_gpu_ot_stats(DmaWalkStats* stats);
void dma_debug_get_state(DmaDebugState* state);

// Data that came from the disc into RAM where code may lie: the newest 65536 pieces.
uint32_t cd_dma_log_get_total(void);
void cd_dma_log_get_entry(uint32_t index, int32_t* lba, uint32_t* address, uint32_t* bytes);

// ---- For DMA ----

// Sequence, frame, guest code and the later I_STAT are filled in.
void dma_history_trace(const DmaTraceEntry* entry);

void dma_history_cdrom_start(uint32_t address, uint32_t words, uint32_t bcr, uint32_t chcr);
void dma_history_cdrom_word(uint32_t address, uint32_t word);
void dma_history_cdrom_end(int completed);
void dma_history_log_disc_data(int32_t lba, uint32_t address, uint32_t bytes);

void dma_history_hold(const DmaHoldEntry* entry);  // sequence and frame are filled in

void dma_history_walk_start(int dropped);
void dma_history_walk_end(const DmaListWalk* walk);
void dma_history_walk_cancel(const DmaListWalk* walk, uint32_t chcr);
void dma_history_poll(int in_walk);

void dma_history_reset(void);  // trace and transfers from the disc

PSX_C_END
