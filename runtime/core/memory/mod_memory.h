// Guest-visible memory that only mods know about, outside the console's RAM: an arena for code and
// data in the expansion region, and one for GPU packets just above the largest RAM. Only bytes that
// were handed out are mapped, and nothing is taken back. Extra render passes
// (enhance/render_passes.h) may write there; what they changed is undone at their end. Emulation
// thread only.
#pragma once

#include <stddef.h>
#include <stdint.h>

#include "support/c_linkage.h"

PSX_C_BEGIN

// Host memory of `width` mapped bytes at a physical address at or above 0x00800000; null when no
// arena has them.
uint8_t* psx_mod_arena_at(uint32_t phys, uint32_t width);

// Zeroed memory: a guest address, or 0 when refused. Alignments are powers of two up to 4096.
uint32_t psx_mod_memory_alloc(uint32_t length, uint32_t align);
uint32_t psx_mod_gpu_dma_memory_alloc(uint32_t length, uint32_t align);

// What identifies the packet at a guest address: its place in RAM or in the GPU arena.
uint32_t psx_gpu_packet_key(uint32_t address);

// The same for the links of a list in memory, which have 24 bits.
uint32_t psx_mod_gpu_dma_resolve_address(uint32_t address);
int psx_mod_gpu_dma_memory_contains(uint32_t address, uint32_t length);

// Both empty the arenas, the first only when asked to; 0 during a render pass.
int psx_mod_memory_begin_session(int reset);
int psx_mod_memory_reset_session(void);

// Section 17 of a save state; no bytes while both arenas are empty. A section fits only arenas of
// which the same amounts were handed out.
size_t psx_mod_memory_snapshot_bytes(void);
uint32_t psx_mod_memory_layout_cookie(void);
void psx_mod_memory_snapshot_write(void* buffer);
int psx_mod_memory_snapshot_validate(const void* data, size_t size);
int psx_mod_memory_snapshot_read(const void* data, size_t size);

// ---- Render passes ----

// A store of a running pass into an arena; 0 when it goes elsewhere. The page is kept first.
int psx_mod_memory_store_in_pass(uint32_t address, uint32_t value, uint32_t width);

void render_pass_mod_arenas_rollback(void);  // to what they were before the pass
uint64_t render_pass_mod_arenas_hash(void);  // of all that was handed out
extern uint64_t g_render_pass_mod_pages;     // ever kept since the arenas were emptied

PSX_C_END
