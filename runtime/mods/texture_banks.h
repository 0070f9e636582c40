// Textures that plugins bring along: GPU packets in plugin memory may name a bank of them, and the
// OpenGL renderer draws with it. Emulation thread only.
#pragma once

#include <stdint.h>

#include "support/c_linkage.h"

// Finds the pixels of a bank on first use; 0 when there are none.
typedef int (*PsxModTextureBankResolver)(int bank);

PSX_C_BEGIN

// `reset`: drop the banks of the last session. 0 when refused.
int mod_texture_banks_begin_session(int reset);
void psx_mod_set_texture_bank_resolver(PsxModTextureBankResolver resolver);
void psx_mod_set_texture_bank_batching(int on);

// 16-bit pixels of a bank; null without any.
const uint16_t* mod_texture_bank_pixels(int bank, int* width, int* height);

// 1 when a draw with this bank may share a batch with its neighbours.
int mod_texture_bank_batchable(int bank, int mask_check, uint32_t semi_transparency);

// The bank that a GP0 packet from guest memory asks for, 0 for none, and its exact vertices: x and
// y of three corners, and a perspective weight for each.
int mod_texture_packet_bank(uint32_t packet_address, const uint32_t* words, int count);
int mod_texture_packet_precision(uint32_t packet_address, float weights[3], float coordinates[6]);

PSX_C_END
