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

// What the player chose. The renderers' programs obey it.
struct HwDrawOptions {
    int dithering = 1;  // 0 off, 1 by VRAM pixels, 2 by pixels of the picture
    bool accurate_blending = true;

    bool operator==(const HwDrawOptions&) const = default;
};

extern HwDrawOptions hw_options;

void hw_set_options(const HwDrawOptions& options);  // what was drawn before keeps the old ones

void hw_set_draw_area(const PixelRect& area);  // inclusive

void hw_draw(const DrawCommand& command);
