// The textures that mods bring along (mods/texture_banks.h), on the graphics card. Emulation
// thread; the thread that draws only looks up what is there.
#pragma once

#include <cstdint>

bool hw_texture_banks_supported();

// A texture for HwBatchKind::words; 0: there is no such bank. The emulation thread asks before it
// sends a command that uses it.
uint32_t hw_texture_bank(uint32_t bank);

// Whether triangles with such textures may be drawn together with others.
void hw_set_texture_bank_batching(bool on);
bool hw_texture_bank_batching();

// What was drawn before keeps them.
void hw_forget_texture_banks(uint32_t first = 0, uint32_t last = UINT32_MAX);
