// The two memory cards as files of 128 KiB, held in memory while the game runs. What the game
// writes is in the file before the game hears that it is stored. A file that is not a whole card,
// that another program uses, or that cannot be written, is never touched: its slot stays empty or
// its card unsaved, and the player is told. Slots are 0 and 1. Emulation thread only.
#pragma once

#include <stdint.h>
#include <string>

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

enum { MEMCARD_SAVED = 0, MEMCARD_WRITE_FAILED = -1, MEMCARD_WRITE_REFUSED = -2 };

// Loads the cards, or makes and formats them. `options` may be null: both cards, default names.
void memcard_init_slots(const char* folder, const MemcardOptions* options);

// Why the slot is empty or its card cannot be saved, in one sentence; "" when all is well. Valid
// until the next call for this slot.
const char* memcard_problem(int slot);

int memcard_is_present(int slot);

// When the card's file was written to last, in seconds; 0 without a card.
int64_t memcard_written_at(int slot);

// 0, or -1 without a card or for a bad sector.
int memcard_read_sector(int slot, uint32_t sector, uint8_t* data);
int memcard_write_sector(int slot, uint32_t sector, const uint8_t* data);

// Writes changed frames to the file, where they outlive this program; the disk follows within a
// second. MEMCARD_...; what could not be saved is taken back. The flush of an unchanged card
// repeats the last result.
int memcard_flush(int slot);
void memcard_flush_all(void);  // and waits for the disk; also at exit
int memcard_last_flush_result(int slot);

// Once a frame: tells the player of what the game could not save, also when it tried again. The
// time is that of psx_host_mono_ms.
void memcard_tell_unsaved(uint64_t now_ms);

// Whether the slot holds another card than before, since somebody else changed the file. Asking
// answers for good.
int memcard_take_exchanged(int slot);

// ---- Card files outside a session ----

// Makes the file of an empty card. -1 when it exists already or cannot be written.
int memcard_format_file(const char* path);

// Looks into a card file without loading it. A missing file gives a summary of zeros.
int memcard_summary_path(const char* path, MemcardSummary* summary);

// ---- Cards of a running session ----

// The whole image, CARD_BYTES long. Importing replaces the card and saves it; when that fails the
// card stays as it was. 0, or a negative number.
int memcard_export_raw(int slot, uint8_t* image);
int memcard_import_raw(int slot, const uint8_t* image);

// Where the cards are saved from now on. Moving them to a folder never replaces a card file that is
// there. -1 when a card stayed where it was.
int memcard_rebind_dir(const char* folder);
int memcard_rebind_path(int slot, const char* path);  // null or "" takes the card out
void memcard_reload_bound(void);                      // reads the files again; changes are lost

void memcard_set_extension_codec(MemcardDecoder decode, MemcardEncoder encode);  // null: none
int memcard_extension_codec_active(void);

// ---- For the debug server ----

// 0, or -1 for a bad slot. `magic` gets the first two bytes of the card.
int memcard_debug_info(int slot, const char** path, uint8_t magic[2], int* present, int* dirty);

// Copies from the card up to its end and returns the number of bytes.
uint32_t memcard_debug_read_buffer(int slot, uint32_t offset, uint32_t size, uint8_t* data);

// Where the slot's card lies when nobody has chosen another file.
std::string memcard_usual_path(const std::string& folder, int slot);
