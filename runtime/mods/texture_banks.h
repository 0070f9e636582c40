// Textures that plugins bring along instead of putting them into VRAM: numbered banks, 1 to 65535,
// each a private picture of 16-bit texels. A plugin draws with one by sending an ordinary shaded,
// textured triangle from packet memory of its own, with the bank's number in bytes that the GPU
// ignores; exact vertices may follow. Only the OpenGL renderer draws such triangles. Emulation
// thread only.
//
//   words 0-8    GP0 0x34 to 0x37 as always; the top byte of word 3 is the low byte of the bank's
//                number, that of word 6 the high byte
//   word 9       PSX_MOD_EXACT_VERTICES, when the rest is there
//   words 10-12  perspective weight of each vertex, as float: above 0, at most 1
//   words 13-18  x and y of each vertex, as floats: -2048 to 2048
#pragma once

#include <stdint.h>

#include "core/memory/address_map.h"
#include "support/c_linkage.h"

#define PSX_MOD_EXACT_VERTICES 0x48545031u

// Called when a bank is needed that has no pixels yet, to define it.
typedef void (*PsxModTextureBankResolver)(uint32_t bank, int* width, int* height);

PSX_C_BEGIN

// ---- For plugins: 1, or 0 when refused ----------------------------------------------------------

// Copies the pixels: at most 1024 x 512, and 256 MiB in all banks. A bank in use takes only the
// same again.
int psx_mod_define_texture_bank(uint32_t bank, uint32_t width, uint32_t height,
                                const uint16_t* pixels);
int psx_mod_forget_texture_bank_range(uint32_t first, uint32_t count);
void psx_mod_set_texture_bank_resolver(PsxModTextureBankResolver resolver);

// Off at the start of a session: every semi-transparent triangle is then drawn alone. On, many are
// drawn at once, which is much faster; those that subtract or check mask bits stay alone.
void psx_mod_set_texture_bank_batching(int on);

// Zeroed guest memory for packets, at most 16 times; a guest address or 0.
uint32_t psx_mod_alloc_texture_packet_memory(uint32_t length, uint32_t alignment);

// ---- For the runtime ----------------------------------------------------------------------------

// `reset`: drop the banks of the last session. 0 when refused.
int mod_texture_banks_begin_session(int reset);
int mod_texture_banks_reset_session(void);

// Whether a triangle with blend mode 0 to 3, or -1, may be drawn together with others.
int mod_texture_bank_batchable(int bank, int check_mask, int blend);

// 16-bit pixels of a bank; null without any.
const uint16_t* mod_texture_bank_pixels(int bank, int* width, int* height);

// Only packets above the largest RAM can name a bank.
static inline int mod_texture_packet_possible(uint32_t packet_address) {
    return psx_physical(packet_address) >= 0x00800000;
}

// The bank that a GP0 packet from guest memory asks for, 0 for none, and its exact vertices: x and
// y of three corners, and a perspective weight for each.
int mod_texture_packet_bank(uint32_t packet_address, const uint32_t* words, int count);
int mod_texture_packet_precision(uint32_t packet_address, float weights[3], float coordinates[6]);

PSX_C_END
