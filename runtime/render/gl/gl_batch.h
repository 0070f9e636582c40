// Collects triangles and draws as many as possible at once. Everything that the console's
// primitives can differ in travels with the vertices, so only a few rare states end a batch.
// Private to render/gl.
#pragma once

#include <cstdint>

// What the bits of GlVertex::texture mean, above the texture's place: page x / 64 in bits 0-3, page
// y / 256 in 4, depth in 5-6, palette x / 16 in 7-12, palette y in 13-21.
constexpr uint32_t VERTEX_TEXTURED = 1 << 22;
constexpr uint32_t VERTEX_RAW = 1 << 23;  // the colour does not modulate the texture
constexpr uint32_t VERTEX_DITHER = 1 << 24;
constexpr uint32_t VERTEX_MASK = 1 << 25;    // sets the mask bit
constexpr uint32_t VERTEX_AFFINE = 1 << 26;  // part of a flat picture, not of a surface in space
constexpr int VERTEX_BLEND_SHIFT = 27;       // 0 opaque, else the blend mode + 1

struct GlVertex {
    float x, y;     // VRAM pixels
    float u, v, q;  // texels; weight of perspective, 0 for none
    uint8_t color[4];
    uint32_t texture;
    uint32_t window;  // as GP0 (E2h) has it
    uint32_t limits;  // bytes: lowest u and v, highest u and v
};

// What a batch has in common.
struct GlBatchKind {
    bool subtract;  // blend mode 2 needs another blend equation
    bool check;     // pixels with the mask bit stay as they are
    bool set;       // the mask bit is set everywhere; told apart only where it is checked
    bool textured;  // texels decide pixel by pixel; told apart only for `subtract` and `check`

    bool operator==(const GlBatchKind&) const = default;
};

// `count` is 3, or 6 for two triangles that do not overlap. Where `order_matters`, pixels are drawn
// in two steps, which must not mix with the steps of what lies over them: then only triangles side
// by side share a batch.
void gl_batch_add(const GlVertex* vertices, int count, GlBatchKind kind, bool order_matters);

void gl_batch_flush();
void gl_batch_forget();  // without drawing it

struct GlBatchCounts {
    uint64_t vertices, flushes, draw_calls;
};
GlBatchCounts gl_batch_counts();
