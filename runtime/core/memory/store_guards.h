// Stores that known code makes by mistake and that the console survives for reasons outside this
// model: they are dropped. Also the ring of stores to the one RAM word that reports follow. The
// memory bus asks for the few addresses concerned. Emulation thread only.
#pragma once

#include <cstdint>

#include "support/json_values.h"
#include "support/record_ring.h"

// Whether the store under way comes from code of the SCPH-1001 BIOS that runs in RAM: from
// `ram_pc`, holding the instruction that its ROM has at `rom_pc`.
int scph1001_relocated_store(uint32_t ram_pc, uint32_t rom_pc);

// PSX_VESK_CARD_EVCB_PROTECT: an event of the memory card that is marked as delivered stays so.
extern int g_card_event_guard;
void store_guards_read_switches();

// Whether this word store to RAM must not happen.
int store_guard_drops(uint32_t phys, uint32_t value);

#define WATCHED_WORD_PHYS 0x79D44u

struct D44Record {
    uint32_t value, previous;
    uint32_t store_pc;
    int32_t dma_depth, dma_channel;  // the channel is -1 outside a transfer
    uint32_t dma_madr, dma_bcr;
    uint32_t frame;

    void list_fields(uint64_t number, JsonObject& to) const;
};
extern RecordRing<D44Record, 32> g_d44_ring;

void watched_word_note_store(uint32_t previous, uint32_t value);
