// What the GPU and mods ask of the renderers that use the graphics card. Hooks keep the order of
// the rooms: whoever stands lower includes this and nothing else from here. Emulation thread only.
#pragma once

#include <stdint.h>

// Brings the texels and the palette of a textured command into the copy of VRAM in RAM, where the
// graphics card has drawn on them.
struct DrawCommand;
struct TexelRange;
void hw_fetch_texture(const DrawCommand& command, TexelRange u, TexelRange v);

// ---- Textures that mods bring along (mods/texture_banks.h), on the graphics card ----

bool hw_texture_banks_supported();

// A texture for HwBatchKind::words; 0: there is no such bank. Asked before a command that uses it
// is sent; the thread that draws only looks up what is there.
uint32_t hw_texture_bank(uint32_t bank);

// Whether triangles with such textures may be drawn together with others.
void hw_set_texture_bank_batching(bool on);
bool hw_texture_bank_batching();

// What was drawn before keeps them.
void hw_forget_texture_banks(uint32_t first = 0, uint32_t last = UINT32_MAX);

// What the guest's own pixels cost since the start, on their way to the card.
struct HwUploadCounts {
    uint64_t flushes, rectangles, pixels;
    uint64_t cpu_us, transfer_us, draw_us;  // the first: to note what has changed
};
HwUploadCounts hw_upload_counts();
