// The guest's drawing commands as triangles for a graphics card, and the state that they are drawn
// with. Private to render/; the thread that draws.
#pragma once

#include <cstdint>

#include "gpu/draw_command.h"
#include "gpu/vram_tiles.h"
#include "render/hw_device.h"

struct HwDrawState {
    PixelRect area = WHOLE_VRAM;
    HwMaskBits mask;
    bool dither = false;
    uint32_t texture_window = 0;
};

extern HwDrawState hw_drawing;

void hw_set_draw_area(const PixelRect& area);  // inclusive

void hw_draw(const DrawCommand& command);
