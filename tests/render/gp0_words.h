// Sends commands to the GPU, for the renderers' tests.
#pragma once

#include <initializer_list>

#include "gpu/gpu_ports.h"

// ---- Commands ----

// These complete the ones in gpu/gpu_ports.h. The first word of a command that draws also has the
// colour, in its lower 24 bits. Raw textures are drawn without changing their colours.
constexpr uint32_t GP0_TRIANGLE = 0x20000000;
constexpr uint32_t GP0_FLAT_QUAD = 0x28000000, GP0_BLENDED_QUAD = 0x2A000000;
constexpr uint32_t GP0_TEXTURED_QUAD = 0x2C000000;
constexpr uint32_t GP0_SHADED_TRIANGLE = 0x30000000, GP0_SHADED_TEXTURED_TRIANGLE = 0x34000000;
constexpr uint32_t GP0_BLENDED_RECTANGLE = 0x62000000;
constexpr uint32_t GP0_RAW_SPRITE = 0x65000000, GP0_BLENDED_RAW_SPRITE = 0x67000000;
constexpr uint32_t GP0_RAW_SPRITE_16 = 0x7D000000;  // 16 x 16 pixels

// For GP0_DRAW_MODE.
constexpr uint32_t MODE_ADD = 1 << 5;  // blending adds colours instead of averaging them
constexpr uint32_t MODE_15_BIT_TEXELS = 2 << 7, MODE_DITHERED = 1 << 9;

constexpr uint32_t GP1_DISPLAY_ON = GP1_DISPLAY_BLANK | 0, GP1_DISPLAY_OFF = GP1_DISPLAY_BLANK | 1;
constexpr uint32_t GP1_320_COLUMNS = GP1_DISPLAY_MODE | 1;
constexpr uint32_t GP1_24_BIT_COLORS = 1 << 4;  // a flag of GP1_DISPLAY_MODE

// ---- Sending ----

constexpr uint32_t xy(int x, int y) {
    return uint32_t(x) | uint32_t(y) << 16;
}

inline void send(std::initializer_list<uint32_t> words) {
    for (const uint32_t word : words) {
        gpu_write_gp0(word);
    }
}

inline void upload(int x, int y, int w, int h, uint16_t pixel) {
    send({GP0_WRITE_VRAM, xy(x, y), xy(w, h)});
    for (int i = 0; i < w * h; i += 2) {
        gpu_write_gp0(pixel * 0x10001u);
    }
}

// Displays 320 x 240 pixels of VRAM, starting at column `x`.
inline void turn_display_on(uint32_t x = 0) {
    // All of the screen.
    constexpr uint32_t COLUMNS = GP1_HORIZONTAL_RANGE | 0xC60 << 12 | 0x260;
    constexpr uint32_t LINES = GP1_VERTICAL_RANGE | 256 << 10 | 16;
    for (const uint32_t word :
         {GP1_DISPLAY_ON, GP1_DISPLAY_START | x, COLUMNS, LINES, GP1_320_COLUMNS}) {
        gpu_write_gp1(word);
    }
}
