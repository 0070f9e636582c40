// VRAM as save states take it. While the GPU notes the rows that it changes (gpu/vram_dirty.h), the
// copy follows row by row; otherwise the renderer hands out everything. Emulation thread only.
#pragma once

#include <cstdint>

struct VramCopyStats {
    uint32_t changed_rows = 512;  // at the last refresh; 512: everything was copied
    bool incremental = false;     // only changed rows were copied
};

// Brings the copy up to date: 1024 x 512 pixels, valid until the next call.
const uint16_t* vram_copy_refresh();

// Puts a state's VRAM (VRAM_BYTES, any alignment) into the renderer.
void vram_copy_restore(const uint8_t* pixels);

VramCopyStats vram_copy_stats();
