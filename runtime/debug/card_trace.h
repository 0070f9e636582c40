// What became of the bytes that the guest read from memory cards: the first sectors read, and where
// the guest stored each byte. debug/hooks.h has the functions that fill both. Emulation thread
// only.
#pragma once

#include <stdint.h>

#include "support/c_linkage.h"

enum { CARD_READS_KEPT = 32, CARD_STORES_KEPT = 4096, CARD_READ_PEEK_BYTES = 16 };

typedef struct CardReadSummaryEntry {
    uint64_t sequence, cycle;
    uint32_t function;  // the guest function that ran
    uint32_t store_pc;
    uint16_t sector;
    uint8_t slot, command, checksum, position;
    uint8_t data[CARD_READ_PEEK_BYTES];
} CardReadSummaryEntry;

typedef struct CardDataWriteEntry {
    uint64_t sequence, cycle;
    uint32_t address;
    uint32_t store_pc, function;
    uint32_t value;
    uint16_t card_state;
    uint8_t position, width, slot;
} CardDataWriteEntry;

PSX_C_BEGIN

// The first 32 reads since the last reset. Returns how many.
uint32_t card_read_summary_get(const CardReadSummaryEntry** entries);
void card_read_summary_reset(void);

uint64_t card_data_writes_total(void);
uint32_t card_data_writes_get(CardDataWriteEntry* entries, uint32_t max);  // newest, oldest first
void card_data_writes_reset(void);

PSX_C_END
