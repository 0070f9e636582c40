// How the copies of VRAM follow each other: pixels that the CPU wrote go up to the card, drawn ones
// become textures and come back into RAM. Each step is taken only when somebody needs it. Private
// to render/gl.
#pragma once

#include "render/gl/gl_state.h"

// Sends what the CPU wrote up to the card. Before anything is drawn or read there.
void gl_vram_flush_uploads_now();
extern int g_gl_pending_uploads;
inline void gl_vram_flush_uploads() {
    if (g_gl_pending_uploads) {
        gl_vram_flush_uploads_now();
    }
}

// The CPU wrote this rectangle of the copy in RAM; it wraps at VRAM's edges.
void gl_vram_queue_upload(int x, int y, int w, int h);
void gl_vram_drop_uploads();

// These pixels of the picture changed. `mask_unknown`: their mask bits may have, too.
void gl_vram_note_drawn(const PixelRect& area, bool mask_unknown);

// Textures and palettes are about to be read from here, perhaps over the right edge of VRAM.
void gl_vram_prepare_reading(const PixelRect& area);

// Brings `vram` up to date with the picture.
void gl_vram_pack();

// Brings the copy in RAM up to date, unless the software renderer keeps it right by itself.
void gl_vram_read_back();
