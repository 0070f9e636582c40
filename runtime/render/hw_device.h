// What a hardware renderer does for the code that all of them share: a graphics card with VRAM on
// it, behind a few operations. OpenGL and Vulkan fill this table; everything above it, from the
// guest's primitives to the question what has to be sent or fetched when, is in render/hw_*.cpp.
// Called by the thread that draws.
//
// VRAM stands on the card twice. The "words" are the console's pixels exactly, and every texture is
// read from them. The "picture" is what triangles are drawn into: `hw.scale` times finer in each
// direction, 8 bits a channel, with the mask bit in alpha. Where the card lacks the room, a device
// may keep only the parts so fine that are shown.
#pragma once

#include <cstdint>

#include "gpu/pixel_rect.h"

// What the bits of HwVertex::texture mean, above the texture's place: page x / 64 in bits 0-3, page
// y / 256 in 4, depth in 5-6, palette x / 16 in 7-12, palette y in 13-21.
constexpr uint32_t VERTEX_TEXTURED = 1 << 22;
constexpr uint32_t VERTEX_RAW = 1 << 23;  // the colour does not modulate the texture
constexpr uint32_t VERTEX_DITHER = 1 << 24;
constexpr uint32_t VERTEX_MASK = 1 << 25;    // sets the mask bit
constexpr uint32_t VERTEX_AFFINE = 1 << 26;  // part of a flat picture, not of a surface in space
constexpr int VERTEX_BLEND_SHIFT = 27;       // 0 opaque, else the blend mode + 1
constexpr uint32_t VERTEX_COLOR_IN_SPACE = 1 << 30;  // spreads in perspective, like the texture
constexpr uint32_t VERTEX_EXACT = 1u << 31;  // lies between pixels as it should: hw_pixel_shift()
                                             // is not for it

struct HwVertex {
    float x, y;     // VRAM pixels
    float u, v, q;  // texels; weight of perspective, 0 for none
    uint8_t color[4];
    uint32_t texture;
    uint32_t window;  // as GP0 (E2h) has it
    uint32_t limits;  // bytes: lowest u and v, highest u and v
    float depth = 0;  // on the way into the screen, for HwBatchKind::sorted
};

// An image that is drawn in a texture's place, and the texels of the page that it stands for.
struct HwReplacement {
    uint32_t texture = 0;  // of the device; 0: there is none
    uint32_t kind = 0;     // GpuHdTextureKind: what its alpha means
    float u = 0, v = 0, width = 1, height = 1;

    bool operator==(const HwReplacement&) const = default;
};

// Post effects tell surfaces in space and lights from flat pictures. Only asked for while they do.
enum HwScene : uint8_t { HW_SCENE_UNKNOWN, HW_SCENE_APART, HW_SCENE_PART };

// What all triangles of a batch have in common.
struct HwBatchKind {
    bool subtract;  // blend mode 2 needs another blend equation
    bool check;     // pixels with the mask bit stay as they are
    bool set;       // the mask bit is set everywhere; told apart only where it is checked
    bool textured;  // texels decide pixel by pixel; told apart only for `subtract` and `check`
    HwReplacement replacement;
    HwScene scene;
    uint32_t words;        // texture of the device that stands in for VRAM's words; 0: none
    bool palette_in_vram;  // ... but not for palettes
    bool sorted;           // hidden by what lies before it, as HwVertex::depth says

    bool operator==(const HwBatchKind&) const = default;
};

// A surface that batches are drawn into, and how VRAM's columns lie in it. Rows are VRAM's own.
struct HwTarget {
    int surface = HW_PICTURE;
    int offset_x = 0;     // the surface's column for VRAM's column 0; may be negative
    int width = 1024;     // of the surface, in VRAM pixels
    PixelRect clip = {};  // what may be drawn, in the surface's columns and rows; inclusive

    static constexpr int HW_PICTURE = 0;  // the picture of VRAM; others belong to the device

    bool operator==(const HwTarget&) const = default;
};

// Which pixels a program draws (render/shaders/draw.frag). They are "marked" where a texel has bit
// 15, and everywhere in a blended plain shape: there blending applies.
enum Marked { UNMARKED = 0, MARKED = 1, ALL = 2, COVERING = 3 };

struct HwBatch {
    const HwVertex* vertices;
    int count;  // a multiple of 3
    HwBatchKind kind;
    const HwTarget* targets;  // the picture first
    int target_count;
};

struct HwMaskBits {
    bool set = false;    // every drawn pixel gets the mask bit
    bool check = false;  // pixels that have it stay as they are

    bool operator==(const HwMaskBits&) const = default;
};

// A pixel belongs to a triangle when its top-left corner does, not its centre: so the console
// counts. Vertices move by this much, in VRAM pixels, to make up for it. A corner that lies exactly
// on a slanted edge belongs to what is on its right: that is settled by the smallest step that
// cards know, as a larger one would catch corners beside the edge, and a step down those on flat
// edges.
struct HwShift {
    float x, y;

    bool operator==(const HwShift&) const = default;
};
inline bool g_hw_upper_edges_are_outside = false;  // on this card; found out when it starts
inline HwShift hw_pixel_shift(int scale) {
    constexpr float STEP = 1.0f / 256;
    return {(0.5f - STEP) / float(scale),
            (g_hw_upper_edges_are_outside ? 0.5f - STEP : 0.5f) / float(scale)};
}

// Rectangles lie inside VRAM, unless noted.
struct HwDevice {
    // Draws the batch into each of its targets. Pixels are in the order of the triangles, also
    // where texels with and without bit 15 are drawn in two steps: such triangles never overlap.
    void (*draw)(const HwBatch& batch);

    // RAM to words. `vram` is the whole VRAM.
    void (*upload)(const PixelRect* areas, int count, const uint16_t* vram);
    void (*unpack)(const PixelRect* areas, int count);         // words to picture
    void (*pack)(const PixelRect& area);                       // picture to words
    void (*read_back)(const PixelRect& area, uint16_t* vram);  // words to RAM

    void (*fill)(const PixelRect& area, uint16_t color);
    // Inside the picture, as it is before the copy. Both rectangles may run over VRAM's edges.
    void (*copy)(int src_x, int src_y, int dst_x, int dst_y, int w, int h, HwMaskBits mask);

    // What was sorted in the target's clip hides nothing any more. Null where the device cannot
    // sort.
    void (*clear_depth)(const HwTarget& target);

    // Drawing with `check` will ask for the mask bits here, which have changed since the last time.
    void (*refresh_mask)(const PixelRect& area);

    // Surfaces beside the picture, for HwTarget: numbers count from 1, widths are VRAM pixels, and
    // areas lie in the surface. Null where the device draws no wide pictures.
    bool (*make_surface)(int surface, int width);  // black; false: there is no room
    void (*drop_surface)(int surface);
    void (*clear_surface)(int surface, const PixelRect& area, uint16_t color);
    void (*copy_to_surface)(int surface, const PixelRect& from, int column);  // from the picture
    // ARGB; also of the picture. False: there was no memory for it.
    bool (*read_surface)(int surface, const PixelRect& area, uint32_t* out, int stride);
    // The area as an image in a texture's place, which begins with the page's first texel: all of
    // it blends, but what is black without the mask bit is transparent. Holds until the next call;
    // no texture: refused. Null where the device cannot.
    HwReplacement (*surface_image)(int surface, const PixelRect& area);

    // Images for HwReplacement, from rows of RGBA. 0: the card refuses. Null where the device shows
    // no replacements.
    uint32_t (*make_texture)(const uint8_t* pixels, int width, int height);
    // For HwBatchKind::words, from the console's pixels. Null where the device cannot.
    uint32_t (*make_words)(const uint16_t* pixels, int width, int height);
    void (*drop_texture)(uint32_t texture);
};
