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

    bool operator==(const HwDrawState&) const = default;
};

extern HwDrawState hw_drawing;

// Somebody who learns of everything that is drawn into VRAM's picture, before it is.
struct HwDrawObserver {
    void (*draw)(const DrawCommand& command);
    void (*fill)(const PixelRect& area, uint16_t color);
    void (*paste)(const PixelRect& area);  // pixels from the CPU, or copied inside VRAM
};
extern const HwDrawObserver* hw_draw_observer;  // null: nobody

// What the player chose. The renderers' programs obey it.
struct HwDrawOptions {
    int dithering = 1;  // 0 off, 1 by VRAM pixels, 2 by pixels of the picture
    bool accurate_blending = true;

    bool operator==(const HwDrawOptions&) const = default;
};

extern HwDrawOptions hw_options;

void hw_set_options(const HwDrawOptions& options);  // what was drawn before keeps the old ones

// Takes over what the settings say of drawing, sorting and shading. For the renderers' own
// `follow_settings`; emulation thread.
void hw_follow_settings();

void hw_set_draw_area(const PixelRect& area);  // inclusive
void hw_confine_drawing(const PixelRect& to);  // for a render pass; the whole VRAM ends that

void hw_draw(const DrawCommand& command);
