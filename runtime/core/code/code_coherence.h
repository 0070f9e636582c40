// Generated functions are right only while RAM holds the code that they were made from. This module
// remembers which pages may hold other code, where the main executable's text differs from its
// image, whether the BIOS kernel in low RAM is still the ROM's, and how often watched pages were
// written. The memory bus reports every store; dispatch asks before it runs compiled code.
// Emulation thread only.
#pragma once

#include <stdint.h>

#include "core/memory/address_map.h"
#include "support/c_linkage.h"

PSX_C_BEGIN

// --- The store path ---

// Why stores into a page must be seen; one byte for each page. Most pages hold only data and have
// 0.
enum {
    CODE_PAGE_WATCHED = 1,   // an overlay was matched here
    CODE_PAGE_EXECUTED = 2,  // the interpreter remembers instructions
    CODE_PAGE_TEXT = 4,      // compiled code of the main executable stands or falls with it
    CODE_PAGE_KERNEL = 8,
    CODE_PAGE_REPORTED = 16  // holds the word that reports follow (core/memory/store_guards.h)
};
extern uint8_t g_code_page_interest[CODE_PAGE_COUNT];

// Called for stores into such pages, with RAM as it was before. `phys` is folded into RAM, `width`
// is 1, 2 or 4.
void code_coherence_store_seen(uint32_t phys, uint32_t value, uint32_t width);

// The memory bus calls this for every store into RAM, before it stores.
static inline void code_coherence_note_store(uint32_t phys, uint32_t value, uint32_t width) {
    if (g_code_page_interest[phys >> CODE_PAGE_SHIFT]) {
        code_coherence_store_seen(phys, value, width);
    }
}

// Advances whenever code that was ever run may have changed, or who has host code for it. Whoever
// remembers something about code keeps it with this number.
extern uint32_t g_code_changes;

// --- Pages that may hold foreign code ---

// Advances whenever a page may have become dirty; caches of decisions about code carry it.
extern uint32_t g_dirty_ram_code_gen;
extern uint32_t g_text_image_lo;         // lowest address of the main executable's text
extern uint32_t g_overlay_region_floor;  // lowest address at which overlays are loaded

// Code was placed into [first, first + length), physical: by DMA, the interpreter or a mod.
void dirty_ram_mark_executable_range(uint32_t first, uint32_t length);

// Whether the page of a guest address may hold code that no generated function matches.
int dirty_ram_is_dirty(uint32_t address);

// The game has started: its executable's pages hold what was loaded from the disc.
void dirty_ram_clear_image_baseline(void);

const uint32_t* dirty_ram_get_bitmap(void);
uint32_t dirty_ram_get_bitmap_word(uint32_t index);  // 0 for an index of 64 or more
uint32_t dirty_ram_get_bitmap_word_count(void);      // words that cover the RAM in use
void dirty_ram_set_bitmap_words(const uint32_t* words, uint32_t count);
void dirty_ram_reset_for_boot(void);

// --- The main executable's text ---

// `image` stays with the caller, who keeps it for the process; `dirty_ram_text_bless` writes to it.
void dirty_ram_register_text_image(uint32_t address, uint8_t* image, uint32_t size);
int dirty_ram_text_image_registered(void);

// Whether compiled code may run at `pc`, judged by the next 256 bytes.
int dirty_ram_text_native_ok(uint32_t pc);

// Advances whenever an answer of the next function may change; never 0.
extern uint32_t g_text_code_gen;

// Whether every byte of the ranges is as compiled, and nobody wants it interpreted.
int dirty_ram_text_native_ok_ranges(const PsxCodeRange* ranges, uint32_t count);

// Some changes that mods make to single instructions exist in interpreted code alone. Functions
// that contain one of these instructions (physical addresses) are interpreted. Each source has its
// own list, which a call replaces.
enum {
    INTERPRETED_FOR_HOOKS,
    INTERPRETED_FOR_IMMEDIATES,
    INTERPRETED_FOR_CLAMPS,
    INTERPRETED_FOR_OPTIONS,
    INTERPRETED_FOR_CLIPS,
    INTERPRETED_FOR
};
void dirty_ram_text_interpret_at(int source, const uint32_t* addresses, uint32_t count);
int dirty_ram_is_interpreted_at(uint32_t phys, uint32_t length);  // one of them lies there

// What is known about compiled functions is asked for again.
void dirty_ram_text_forget_answers(void);

// RAM was changed on purpose in a way that compiled code may ignore: the image takes the bytes.
// 0 when it already had them.
int dirty_ram_text_bless(uint32_t address, const void* bytes, uint32_t length);

typedef struct TextMismatch {
    uint32_t range_address, range_length;
    uint32_t address;  // first differing byte
    uint8_t ram, image;
} TextMismatch;

void dirty_ram_text_exact_mismatch_stats(uint64_t* count, TextMismatch* last);
uint64_t dirty_ram_text_native_blocked(void);  // checks that refused compiled code
uint32_t dirty_ram_text_diverged_pages(void);
uint32_t dirty_ram_text_modified_bitmap_word(uint32_t index);
uint32_t dirty_ram_text_diverged_bitmap_word(uint32_t index);
void dirty_ram_text_guard_resync_after_restore(void);

// --- Watched pages of overlays ---

void overlay_watch_set_range(uint32_t first, uint32_t length);
void overlay_watch_clear_range(uint32_t first, uint32_t length);

// Sum of the write generations of the range's pages: unchanged means that nothing was written
// since.
uint32_t overlay_watch_pagegen_sum(uint32_t address, uint32_t length);

// RAM was replaced by a state load: nothing that was known about code holds any longer.
void overlay_watch_invalidate_after_ram_restore(void);

// --- The BIOS kernel in low RAM ---

// Whether the generated kernel function that begins at this RAM address may run: the code around it
// still equals the ROM's copy, apart from words that the BIOS itself patches.
int psx_kernel_bless_dispatchable(uint32_t address);
void psx_kernel_bless_note_range(uint32_t address, uint32_t length);
int psx_kernel_patch_range_ends_at(uint32_t address);
void psx_kernel_bless_resync_after_restore(void);
void psx_kernel_bless_reset_for_boot(void);

typedef struct KernelBlessStats {
    uint64_t bodies, blessed, rejected;
    uint64_t dispatches;  // generated functions allowed to run
    uint64_t comparisons, invalidations;
    uint64_t patch_ranges, patch_ranges_passed;
} KernelBlessStats;

void psx_kernel_bless_stats(KernelBlessStats* out);

PSX_C_END
