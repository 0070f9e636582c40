#include "render/gl/gl_primitives.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "gpu/texel_range.h"
#include "render/gl/gl_batch.h"
#include "render/gl/gl_state.h"
#include "render/gl/gl_vram.h"

GlDrawState gl_draw;

namespace {

constexpr int MODE_SUBTRACT = 2;

struct Color {
    uint8_t red, green, blue;
};

Color from_15_bits(uint16_t color) {
    return {uint8_t((color & 31) << 3), uint8_t((color >> 5 & 31) << 3),
            uint8_t((color >> 10 & 31) << 3)};
}

Color from_24_bits(uint32_t color) {
    return {uint8_t(color), uint8_t(color >> 8), uint8_t(color >> 16)};
}

// ---- From vertices to the batch -------------------------------------------------------------

uint32_t shape_flags() {
    const uint32_t blend = gl_draw.blend ? uint32_t(gl_draw.blend_mode + 1) : 0;
    return (gl_draw.mask_set ? VERTEX_MASK : 0) | blend << VERTEX_BLEND_SHIFT;
}

GlVertex corner(float x, float y, Color color, uint32_t flags) {
    return {x, y, 0, 0, 0, {color.red, color.green, color.blue, 0}, flags, 0, 0};
}

PixelRect covered(const GlVertex* vertices, int count) {
    float left = vertices[0].x, right = left, top = vertices[0].y, bottom = top;
    for (int i = 1; i < count; ++i) {
        left = std::min(left, vertices[i].x);
        right = std::max(right, vertices[i].x);
        top = std::min(top, vertices[i].y);
        bottom = std::max(bottom, vertices[i].y);
    }
    return PixelRect{int(std::floor(left)), int(std::floor(top)), int(std::ceil(right)),
                     int(std::ceil(bottom))}
        .within(gl_draw.area);
}

void draw(const GlVertex* vertices, int count) {
    const PixelRect area = covered(vertices, count);
    if (area.empty()) {
        return;
    }
    gl_vram_flush_uploads();
    gl_vram_note_drawn(area, !gl_draw.mask_check);

    const bool subtract = gl_draw.blend && gl_draw.blend_mode == MODE_SUBTRACT;
    const bool check = gl_draw.mask_check, set = check && gl_draw.mask_set;
    const bool textured =
        (vertices[0].texture & VERTEX_TEXTURED) != 0 && (subtract || (check && !set));
    gl_batch_add(vertices, count, {subtract, check, set, textured}, textured && gl_draw.blend);
}

// Places a triangle as precisely as it was announced.
void place_triangle(GlVertex (&vertices)[3]) {
    for (int i = 0; i < 3; ++i) {
        if (gl_draw.precise) {
            vertices[i].x = gl_draw.precise_x[i];
            vertices[i].y = gl_draw.precise_y[i];
        }
        vertices[i].q = gl_draw.perspective ? gl_draw.weights[i] : 0;
    }
}

void forget_announcements() {
    gl_draw.precise = gl_draw.perspective = false;
}

void draw_plain_triangle(GlVertex (&vertices)[3]) {
    place_triangle(vertices);
    draw(vertices, 3);
    forget_announcements();
}

// ---- Textures -------------------------------------------------------------------------------

struct Texture {
    uint32_t bits;  // of GlVertex::texture
    PixelRect page_texels(TexelRange u, TexelRange v) const;
    PixelRect palette() const;

    Texture(uint16_t clut_x, uint16_t clut_y, uint16_t texpage)
        : bits((texpage & 31u) | uint32_t(depth_of(texpage)) << 5 | (clut_x / 16u & 63u) << 7 |
               (clut_y & 511u) << 13 | VERTEX_TEXTURED) {}

    static int depth_of(uint16_t texpage) { return std::min(texpage >> 7 & 3, 2); }
    int depth() const { return int(bits >> 5 & 3); }
};

// The pixels of VRAM that hold these texels; they may run over the right edge.
PixelRect Texture::page_texels(TexelRange u, TexelRange v) const {
    if (gl_draw.texture_window) {
        u = v = {};
    }
    const int x = int(bits & 15) * 64, y = int(bits >> 4 & 1) * 256, texels = 2 - depth();
    return {x + (u.low >> texels), y + v.low, x + (u.high >> texels), y + v.high};
}

PixelRect Texture::palette() const {
    const int x = int(bits >> 7 & 63) * 16, y = int(bits >> 13 & 511);
    return {x, y, x + (depth() == 0 ? 15 : 255), y};
}

// Puts the texture on the vertices, and sees to it that what was drawn can be read as one.
void apply(const Texture& texture, TexelRange u, TexelRange v, uint32_t flags, GlVertex* vertices,
           int count) {
    gl_vram_prepare_reading(texture.page_texels(u, v));
    if (texture.depth() < 2) {
        gl_vram_prepare_reading(texture.palette());
    }
    for (int i = 0; i < count; ++i) {
        vertices[i].texture |= texture.bits | flags;
        vertices[i].window = gl_draw.texture_window;
        vertices[i].limits = uint32_t(u.low | v.low << 8 | u.high << 16) | uint32_t(v.high) << 24;
    }
}

// Where a picture is mirrored, a pixel starts with the end of its texel. See the vertex program.
int mirrored(int64_t growth) {
    return growth < 0 ? 1 : 0;
}

struct TexturedCorners {
    int x[3], y[3], u[3], v[3];
    Color color[3];
};

void draw_textured_triangle(const TexturedCorners& c, const Texture& texture, uint32_t flags) {
    const int64_t u_growth = gl_draw.perspective ? 0 : texel_growth(c.x, c.y, c.u);
    const int64_t v_growth = gl_draw.perspective ? 0 : texel_growth(c.x, c.y, c.v);
    GlVertex vertices[3];
    for (int i = 0; i < 3; ++i) {
        vertices[i] = corner(float(c.x[i]), float(c.y[i]), c.color[i], shape_flags());
        vertices[i].u = float(c.u[i] + mirrored(u_growth));
        vertices[i].v = float(c.v[i] + mirrored(v_growth));
    }
    const auto range = [](const int(&t)[3], int64_t growth) {
        return TexelRange(std::min({t[0], t[1], t[2]}), std::max({t[0], t[1], t[2]}), growth);
    };
    if (!gl_draw.precise && !gl_draw.perspective) {
        flags |= VERTEX_AFFINE;
    }
    if (gl_draw.dither && !(flags & VERTEX_RAW)) {
        flags |= VERTEX_DITHER;
    }
    apply(texture, range(c.u, u_growth), range(c.v, v_growth), flags, vertices, 3);
    place_triangle(vertices);
    draw(vertices, 3);
    forget_announcements();
}

Color modulation() {
    return {gl_draw.modulation[0], gl_draw.modulation[1], gl_draw.modulation[2]};
}

uint32_t raw_flag() {
    return gl_draw.raw_texture ? VERTEX_RAW : 0;
}

// ---- Rectangles and lines -------------------------------------------------------------------

// Two triangles; the corners come in reading order.
struct Quad {
    GlVertex vertices[6];

    Quad(const GlVertex& a, const GlVertex& b, const GlVertex& c, const GlVertex& d)
        : vertices{a, b, c, b, c, d} {}
};

// A line is one pixel thick, however fine the picture is, and covers its first and last pixel.
void draw_line(int x0, int y0, Color c0, int x1, int y1, Color c1, uint32_t flags) {
    const float dx = float(x1 - x0), dy = float(y1 - y0);
    const bool flat = std::abs(dx) >= std::abs(dy);
    const float length = std::max({std::abs(dx), std::abs(dy), 1.0f});
    // From the centre of an end to where the line ends, half a pixel further.
    float end_x = dx / length / 2, end_y = dy / length / 2;
    if (dx == 0 && dy == 0) {
        end_x = 0.5f;
    }
    const float side_x = flat ? 0 : 0.5f, side_y = flat ? 0.5f : 0;

    // The vertex program moves shapes by this much, but a line's place counts from the centres of
    // pixels. Where it runs between two of them, it takes the one that it is heading for.
    const float shift = 0.5f / float(gl_state.scale) - 1.0f / 64;
    const auto heading = [](float d) { return d > 0 ? 1.0f / 128 : d < 0 ? -1.0f / 128 : 0; };
    const float place_x = 0.5f - shift + (flat ? 0 : heading(dx));
    const float place_y = 0.5f - shift + (flat ? heading(dy) : 0);

    const float ax = float(x0) + place_x - end_x, ay = float(y0) + place_y - end_y;
    const float bx = float(x1) + place_x + end_x, by = float(y1) + place_y + end_y;
    flags |= shape_flags();
    const Quad quad(
        corner(ax - side_x, ay - side_y, c0, flags), corner(bx - side_x, by - side_y, c1, flags),
        corner(ax + side_x, ay + side_y, c0, flags), corner(bx + side_x, by + side_y, c1, flags));
    draw(quad.vertices, 6);
}

}  // namespace

void gl_flat_triangle(int x0, int y0, int x1, int y1, int x2, int y2, uint16_t color) {
    const Color c = from_15_bits(color);
    const uint32_t flags = shape_flags();
    GlVertex vertices[3] = {corner(float(x0), float(y0), c, flags),
                            corner(float(x1), float(y1), c, flags),
                            corner(float(x2), float(y2), c, flags)};
    draw_plain_triangle(vertices);
}

void gl_gouraud_triangle(int x0, int y0, uint16_t c0, int x1, int y1, uint16_t c1, int x2, int y2,
                         uint16_t c2) {
    const uint32_t flags = shape_flags() | (gl_draw.dither ? VERTEX_DITHER : 0);
    GlVertex vertices[3] = {corner(float(x0), float(y0), from_15_bits(c0), flags),
                            corner(float(x1), float(y1), from_15_bits(c1), flags),
                            corner(float(x2), float(y2), from_15_bits(c2), flags)};
    draw_plain_triangle(vertices);
}

void gl_textured_triangle(int x0, int y0, int u0, int v0, int x1, int y1, int u1, int v1, int x2,
                          int y2, int u2, int v2, uint16_t clut_x, uint16_t clut_y,
                          uint16_t texpage) {
    const Color color = modulation();
    draw_textured_triangle(
        {{x0, x1, x2}, {y0, y1, y2}, {u0, u1, u2}, {v0, v1, v2}, {color, color, color}},
        Texture(clut_x, clut_y, texpage), raw_flag());
}

void gl_shaded_textured_triangle(int x0, int y0, int u0, int v0, uint32_t c0, int x1, int y1,
                                 int u1, int v1, uint32_t c1, int x2, int y2, int u2, int v2,
                                 uint32_t c2, uint16_t clut_x, uint16_t clut_y, uint16_t texpage) {
    draw_textured_triangle({{x0, x1, x2},
                            {y0, y1, y2},
                            {u0, u1, u2},
                            {v0, v1, v2},
                            {from_24_bits(c0), from_24_bits(c1), from_24_bits(c2)}},
                           Texture(clut_x, clut_y, texpage), 0);
}

void gl_flat_rect(int x, int y, int w, int h, uint16_t color) {
    if (w <= 0 || h <= 0) {
        return;
    }
    const Color c = from_15_bits(color);
    const uint32_t flags = shape_flags();
    const float left = float(x), right = float(x + w), top = float(y), bottom = float(y + h);
    const Quad quad(corner(left, top, c, flags), corner(right, top, c, flags),
                    corner(left, bottom, c, flags), corner(right, bottom, c, flags));
    draw(quad.vertices, 6);
}

void gl_textured_rect(int x, int y, int w, int h, int u, int v, uint16_t clut_x, uint16_t clut_y,
                      uint16_t texpage) {
    gl_textured_rect_scaled(x, y, w, h, u, v, u + w, v + h, clut_x, clut_y, texpage);
}

void gl_textured_rect_scaled(int x, int y, int w, int h, int u0, int v0, int u1, int v1,
                             uint16_t clut_x, uint16_t clut_y, uint16_t texpage) {
    if (w <= 0 || h <= 0) {
        return;
    }
    const Color color = modulation();
    const uint32_t flags = shape_flags();
    const auto at = [&](int right, int bottom) {
        GlVertex vertex = corner(float(x + right * w), float(y + bottom * h), color, flags);
        vertex.u = float((right ? u1 : u0) + mirrored(u1 - u0));
        vertex.v = float((bottom ? v1 : v0) + mirrored(v1 - v0));
        return vertex;
    };
    Quad quad(at(0, 0), at(1, 0), at(0, 1), at(1, 1));
    apply(Texture(clut_x, clut_y, texpage), {u0, u1, u1 - u0}, {v0, v1, v1 - v0},
          raw_flag() | VERTEX_AFFINE, quad.vertices, 6);
    draw(quad.vertices, 6);
}

void gl_line(int x0, int y0, int x1, int y1, uint16_t color) {
    const Color c = from_15_bits(color);
    draw_line(x0, y0, c, x1, y1, c, 0);
}

void gl_shaded_line(int x0, int y0, uint16_t c0, int x1, int y1, uint16_t c1) {
    draw_line(x0, y0, from_15_bits(c0), x1, y1, from_15_bits(c1),
              gl_draw.dither ? VERTEX_DITHER : 0);
}
