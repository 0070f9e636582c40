// The drawing commands of GP0: their lengths, and what carries each of them out. The collector
// (gp0_collector.cpp) gathers a command's words in `gpu.gp0_command` and calls its handler. Private
// to the GPU.
#pragma once

#include <array>
#include <cstdint>

#include "gpu/gpu_registers.h"

constexpr int GP0_OPEN_LENGTH = -1;  // a polyline

struct Gp0Command {
    int8_t words = 0;             // with the command word; 0: no such command
    void (*execute)() = nullptr;  // null: the command does nothing
};

// By the top byte of the command word.
extern const std::array<Gp0Command, 256> GP0_COMMANDS;

// The last pixel of an upload is in VRAM: the renderer gets the whole rectangle.
void gp0_finish_upload();

// --- Handlers in other files --------------------------------------------------------------------

void gp0_flat_triangle();
void gp0_textured_triangle();
void gp0_flat_quad();
void gp0_textured_quad();
void gp0_gouraud_triangle();
void gp0_gouraud_textured_triangle();
void gp0_gouraud_quad();
void gp0_gouraud_textured_quad();

// --- Formats of the command words ---------------------------------------------------------------

constexpr uint32_t GP0_RAW_TEXTURE = 1u << 24;
constexpr uint32_t GP0_SEMI_TRANSPARENT = 1u << 25;
constexpr uint32_t GP0_SHADED_LINE = 1u << 28;

constexpr int sign_extend_11(uint32_t value) {
    return int32_t(value << 21) >> 21;
}

inline int gp0_vertex_x(uint32_t word) {
    return sign_extend_11(word);
}
inline int gp0_vertex_y(uint32_t word) {
    return sign_extend_11(word >> 16);
}

// 8 bits a channel to 5; the rest of the word may be anything.
inline uint16_t gp0_color15(uint32_t word) {
    return uint16_t((word >> 3 & 0x1F) | (word >> 6 & 0x3E0) | (word >> 9 & 0x7C00));
}

// The upper half of a textured primitive's first texture word.
inline uint16_t gp0_clut_x(uint32_t word) {
    return uint16_t((word >> 16 & 63) * 16);
}
inline uint16_t gp0_clut_y(uint32_t word) {
    return uint16_t(word >> 22 & 511);
}

// The longest distances between two vertices; larger primitives are dropped.
constexpr int GP0_MAX_WIDTH = 1023;
constexpr int GP0_MAX_HEIGHT = 511;

// Whether a box misses the drawing area, so that nothing of it can be seen. Inclusive corners.
inline bool gp0_outside_draw_area(int left, int top, int right, int bottom) {
    return right < int(gpu.draw_area_left) || bottom < int(gpu.draw_area_top) ||
           left > int(gpu.draw_area_right) || top > int(gpu.draw_area_bottom);
}
