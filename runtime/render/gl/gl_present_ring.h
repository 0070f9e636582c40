// The last pictures that OpenGL composed, for whoever asks the debug server what was shown. Nothing
// is kept while no server runs. Written by the thread that draws; readers take the card back first.
#pragma once

#include <cstdint>

#include "gpu/pixel_rect.h"

struct GlSurface;

enum GlPresentKind : uint8_t {
    GL_PRESENTED_VRAM,
    GL_PRESENTED_WIDE,
    GL_PRESENTED_IMAGE,  // that the CPU made
    GL_PRESENTED_BLANK,
    GL_PRESENTED_BETWEEN,  // made from two others
    GL_PRESENTED_EYES
};

struct GlPresentRecord {
    uint32_t frame;
    uint64_t milliseconds;  // since the program's start
    GlPresentKind kind;
    PixelRect source;  // in pixels of VRAM or of the image
    PixelRect target;  // in the window

    // With PSX_GL_PRESENT_PROBE=1: OpenGL's error, and the colours in the middle.
    uint32_t error;
    uint8_t shown[3], stored[3];
    bool has_stored;  // only VRAM's picture is looked at
};

void gl_note_present(GlPresentKind kind, const GlSurface& frame, const PixelRect& source,
                     const PixelRect& target);

uint64_t gl_renderer_pres_total();
int gl_renderer_pres_get(uint64_t index, GlPresentRecord* record);  // 0: overwritten
