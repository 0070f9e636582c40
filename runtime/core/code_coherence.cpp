#include "core/code_coherence.h"

uint8_t g_code_page_interest[CODE_PAGE_COUNT];
uint32_t g_text_guard_lo;
uint32_t g_text_guard_size;

void dirty_ram_mark_kernel_write(uint32_t) {}

void text_guard_note_write(uint32_t, uint32_t, uint32_t) {}

void overlay_watch_note_write(uint32_t, uint32_t) {}
uint32_t g_dirty_ram_code_gen = 1;
uint32_t g_text_image_lo = 0x10000;
uint32_t g_overlay_region_floor = 0x98000;

void dirty_ram_mark_executable_range(uint32_t, uint32_t) {}

int dirty_ram_is_dirty(uint32_t) {
    return 0;
}

void dirty_ram_clear_image_baseline() {}

const uint32_t* dirty_ram_get_bitmap() {
    return 0;
}

uint32_t dirty_ram_get_bitmap_word(uint32_t) {
    return 0;
}

uint32_t dirty_ram_get_bitmap_word_count() {
    return 0;
}

void dirty_ram_set_bitmap_words(const uint32_t*, uint32_t) {}

void dirty_ram_reset_for_boot() {}

void dirty_ram_register_text_image(uint32_t, uint8_t*, uint32_t) {}

int dirty_ram_text_image_registered() {
    return 0;
}

int dirty_ram_text_native_ok(uint32_t) {
    return 0;
}

int dirty_ram_text_native_ok_ranges(const PsxCodeRange*, uint32_t) {
    return 0;
}

int dirty_ram_text_bless(uint32_t, const void*, uint32_t) {
    return 0;
}

void dirty_ram_text_exact_mismatch_stats(uint64_t*, TextMismatch*) {}

uint64_t dirty_ram_text_native_blocked() {
    return 0;
}

uint32_t dirty_ram_text_diverged_pages() {
    return 0;
}

uint32_t dirty_ram_text_modified_bitmap_word(uint32_t) {
    return 0;
}

uint32_t dirty_ram_text_diverged_bitmap_word(uint32_t) {
    return 0;
}

void dirty_ram_text_guard_resync_after_restore() {}

void overlay_watch_set_range(uint32_t, uint32_t) {}

void overlay_watch_clear_range(uint32_t, uint32_t) {}

uint32_t overlay_watch_pagegen_sum(uint32_t, uint32_t) {
    return 0;
}

void overlay_watch_invalidate_after_ram_restore() {}

int psx_kernel_bless_dispatchable(uint32_t) {
    return 0;
}

void psx_kernel_bless_note_range(uint32_t, uint32_t) {}

int psx_kernel_patch_range_ends_at(uint32_t) {
    return 0;
}

void psx_kernel_bless_resync_after_restore() {}

void psx_kernel_bless_reset_for_boot() {}

void psx_kernel_bless_stats(KernelBlessStats*) {}
