// The two memory cards as files of 128 KiB, held in memory while the game runs and written back
// after every completed write of the game. Slots are 0 and 1. Emulation thread only.
#pragma once

#include <stdint.h>

#include "support/c_linkage.h"

enum { CARD_BYTES = 0x20000, CARD_SECTOR_BYTES = 128, CARD_SECTORS = 1024, CARD_BLOCKS = 15 };

typedef struct MemcardOptions {
    int enabled[2];
    const char* path[2];  // null or "": the default name in the folder
} MemcardOptions;

typedef struct MemcardSummary {
    int exists;
    int formatted;
    int used_blocks;
    uint8_t block_used[CARD_BLOCKS];
    uint64_t modified;  // seconds
    uint64_t bytes;
} MemcardSummary;

// Lets a card file carry more than the console's card. Decoding returns a negative number to refuse
// what follows the image in the file; encoding returns how much it put into `out`.
typedef int (*MemcardDecoder)(int slot, const uint8_t* image, const uint8_t* extension,
                              uint32_t bytes);
typedef int (*MemcardEncoder)(int slot, const uint8_t* image, uint8_t* out, uint32_t capacity);

PSX_C_BEGIN

// Loads the cards, or makes and formats them. `options` may be null: both cards, default names.
void memcard_init_slots(const char* folder, const MemcardOptions* options);
void memcard_flush_all(void);  // also at exit

int memcard_is_present(int slot);

// 0, or -1 without a card or for a bad sector.
int memcard_read_sector(int slot, uint32_t sector, uint8_t* data);
int memcard_write_sector(int slot, uint32_t sector, const uint8_t* data);

// Looks into a card file without loading it. A missing file gives a summary of zeros.
int memcard_summary_path(const char* path, MemcardSummary* summary);

void memcard_set_extension_codec(MemcardDecoder decode, MemcardEncoder encode);  // null: none
int memcard_extension_codec_active(void);

PSX_C_END
