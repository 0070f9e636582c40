// What the DMA channels have in common: their registers, and how a transfer begins and ends. Shared
// by the files that move the words (dma.cpp, dma_gpu.cpp, dma_paced.cpp); nobody else includes it.
#pragma once

#include <cstdint>

#include "core/memory/memory_bus.h"
#include "gpu/dma.h"
#include "gpu/dma_list.h"
#include "support/bytes.h"

inline constexpr uint32_t DMA_FROM_RAM = 1u << 0;
inline constexpr uint32_t DMA_STEP_DOWN = 1u << 1;
inline constexpr uint32_t DMA_STARTED = 1u << 24;
inline constexpr uint32_t DMA_TRIGGER = 1u << 28;
enum DmaSync { DMA_SYNC_MANUAL, DMA_SYNC_BLOCKS, DMA_SYNC_LIST };

struct DmaChannel {
    uint32_t madr, bcr, chcr;

    DmaSync sync() const { return DmaSync(chcr >> 9 & 3); }
    bool from_ram() const { return chcr & DMA_FROM_RAM; }
    uint32_t step() const { return chcr & DMA_STEP_DOWN ? uint32_t(-4) : 4; }
};

// A transfer that its device paces.
struct DmaPacedTransfer {
    uint8_t active, started;
    uint32_t total, remaining;  // words
    uint32_t budget;            // cycles that no word has used yet
    uint32_t start;             // address; the drive's channel alone keeps it
};

// The words have moved already, the end is still to come.
struct DmaPendingEnd {
    uint8_t active;
    uint32_t words, cycles;
};

// Everything that a save state holds.
struct DmaState {
    DmaChannel channels[DMA_CHANNELS];
    uint32_t dpcr, dicr;
    DmaPacedTransfer mdec_in, mdec_out, cdrom;
    DmaListWalk walk;
    DmaPendingEnd ends[DMA_CHANNELS];
};

extern DmaState g_dma;

inline uint32_t dma_ram_address(uint32_t address) {
    return address & g_psx_ram_mask & 0x7FFFFC;
}

inline uint32_t dma_ram_word(uint32_t address) {
    return load_le<uint32_t>(g_psx_ram + address);
}

// Started, and enabled in DPCR.
inline bool dma_runs(uint32_t channel) {
    return (g_dma.channels[channel].chcr & DMA_STARTED) && (g_dma.dpcr >> (4 * channel + 3) & 1);
}

inline constexpr uint32_t DMA_MASTER_INTERRUPT = 1u << 23;

// Whether the guest wants an interrupt at a channel's end.
inline bool dma_interrupts(uint32_t channel) {
    return (g_dma.dicr & DMA_MASTER_INTERRUPT) && (g_dma.dicr >> (16 + channel) & 1);
}

// All of RAM: a longer transfer would only go round in it.
inline constexpr uint32_t DMA_MOST_WORDS = 0x80000;

// BCR's size field, where 0 stands for 0x10000.
inline uint32_t dma_block_words(uint32_t bcr) {
    return (bcr & 0xFFFF) ? (bcr & 0xFFFF) : 0x10000;
}

// ---- A transfer's words. Everything that moves between the two calls is the channel's ----

struct DmaTransfer {
    int32_t channel;
    uint32_t madr, bcr, initiator;
    bool words_are_watched;
};

DmaTransfer dma_begin_words(uint32_t channel);
void dma_end_words(const DmaTransfer& outer);

extern bool g_dma_words_are_watched;  // somebody looks at the single stores of this transfer

// A word into RAM, at a dma_ram_address().
inline void dma_store_word(uint32_t address, uint32_t word) {
    if (g_dma_words_are_watched || g_code_page_interest[address >> CODE_PAGE_SHIFT]) {
        psx_write_word(address, word);
    } else {
        store_le(g_psx_ram + address, word);
    }
}

// ---- Its end ----

void dma_complete(uint32_t channel);
// The words have moved; flag and interrupt follow after so many cycles.
void dma_complete_later(uint32_t channel, uint32_t words, uint32_t cycles);

// ---- The GPU's channel (dma_gpu.cpp) ----

void dma_start_gpu();
void dma_start_list();  // and hold the CPU until it is through
void dma_cancel_list();
bool dma_list_runs();
void dma_advance_list(uint32_t cycles);
uint32_t dma_cycles_to_list_event();
void dma_list_may_have_changed();  // another channel wrote to RAM

// ---- Channels whose devices set the pace (dma_paced.cpp) ----

void dma_start_mdec(uint32_t channel, uint32_t words);
void dma_start_cdrom(uint32_t words);
void dma_cancel_paced(uint32_t channel);
void dma_advance_mdec(uint32_t cycles);
void dma_advance_cdrom(uint32_t cycles);
uint32_t dma_cycles_to_paced_event();
