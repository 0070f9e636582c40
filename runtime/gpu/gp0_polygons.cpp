// Triangles and quads, from packet words to calls of the renderer. Every family takes the same
// steps: decode, drop what is too large, add the drawing offset, drop what misses the drawing area,
// set the renderer's state, draw. A quad is two triangles that share the edge from its second to
// its third vertex, or a rectangle where it is one: that is what sprites and panels mostly are, and
// the rectangle has no seam and exact texels.

#include <algorithm>

#include "gpu/gp0_commands.h"
#include "gpu/renderer_table.h"

namespace {

enum Features { TEXTURED = 1, GOURAUD = 2, QUAD = 4 };

template <int FEATURES>
struct Polygon {
    static constexpr bool textured = FEATURES & TEXTURED, gouraud = FEATURES & GOURAUD;
    static constexpr int corners = FEATURES & QUAD ? 4 : 3;
    static constexpr int stride = 1 + textured + gouraud;  // words from one vertex to the next

    int x[4], y[4], u[4], v[4];
    uint32_t color[4];
    uint16_t clut_x = 0, clut_y = 0, texpage = 0;

    Polygon() {
        const uint32_t* words = gpu.gp0_command;
        for (int i = 0; i < corners; ++i) {
            const uint32_t* vertex = words + 1 + i * stride;
            x[i] = gp0_vertex_x(vertex[0]);
            y[i] = gp0_vertex_y(vertex[0]);
            color[i] = gouraud ? vertex[-1] : words[0];
            if (textured) {
                u[i] = int(vertex[1] & 0xFF);
                v[i] = int(vertex[1] >> 8 & 0xFF);
            }
        }
        if (textured) {
            clut_x = gp0_clut_x(words[2]);
            clut_y = gp0_clut_y(words[2]);
            // The second texture word names the page, which stays in force.
            const uint32_t page = words[2 + stride] >> 16;
            gpu.texpage_x = page & 15;
            gpu.texpage_y = page >> 4 & 1;
            gpu.semi_transparency = page >> 5 & 3;
            gpu.texpage_colors = page >> 7 & 3;
            texpage = uint16_t(page & 0x1FF);
        }
    }

    // Whether the triangle of these three corners spans more than the GPU draws.
    bool too_large(int a, int b, int c) const {
        return std::max({x[a], x[b], x[c]}) - std::min({x[a], x[b], x[c]}) > GP0_MAX_WIDTH ||
               std::max({y[a], y[b], y[c]}) - std::min({y[a], y[b], y[c]}) > GP0_MAX_HEIGHT;
    }

    // Adds the drawing offset; false when nothing of the polygon can be seen.
    bool place() {
        for (int i = 0; i < corners; ++i) {
            x[i] += gpu.draw_offset_x;
            y[i] += gpu.draw_offset_y;
        }
        return !gp0_outside_draw_area(
            *std::min_element(x, x + corners), *std::min_element(y, y + corners),
            *std::max_element(x, x + corners), *std::max_element(y, y + corners));
    }

    void draw(int a, int b, int c) const {
        if constexpr (textured && gouraud) {
            gr_draw_shaded_textured_triangle(x[a], y[a], u[a], v[a], color[a] & 0xFFFFFF, x[b],
                                             y[b], u[b], v[b], color[b] & 0xFFFFFF, x[c], y[c],
                                             u[c], v[c], color[c] & 0xFFFFFF, clut_x, clut_y,
                                             texpage);
        } else if constexpr (textured) {
            gr_draw_textured_triangle(x[a], y[a], u[a], v[a], x[b], y[b], u[b], v[b], x[c], y[c],
                                      u[c], v[c], clut_x, clut_y, texpage);
        } else if constexpr (gouraud) {
            gr_draw_gouraud_triangle(x[a], y[a], gp0_color15(color[a]), x[b], y[b],
                                     gp0_color15(color[b]), x[c], y[c], gp0_color15(color[c]));
        } else {
            gr_draw_flat_triangle(x[a], y[a], x[b], y[b], x[c], y[c], gp0_color15(color[0]));
        }
    }

    // True for vertices in reading order on the corners of an upright rectangle.
    bool is_upright() const { return y[0] == y[1] && y[2] == y[3] && x[0] == x[2] && x[1] == x[3]; }

    // True when each corner of the bounding box has a vertex, in whatever order.
    bool fills_its_box() const {
        const int left = std::min({x[0], x[1], x[2], x[3]});
        const int right = std::max({x[0], x[1], x[2], x[3]});
        const int top = std::min({y[0], y[1], y[2], y[3]});
        const int bottom = std::max({y[0], y[1], y[2], y[3]});
        int seen = 0;
        for (int i = 0; i < 4; ++i) {
            if ((x[i] != left && x[i] != right) || (y[i] != top && y[i] != bottom)) {
                return false;
            }
            seen |= 1 << ((x[i] == right) + 2 * (y[i] == bottom));
        }
        return left != right && top != bottom && seen == 15;
    }
};

void set_state(bool textured_flat) {
    const uint32_t command = gpu.gp0_command[0];
    if (textured_flat) {
        gr_set_color_modulation(int(command & 0xFF), int(command >> 8 & 0xFF),
                                int(command >> 16 & 0xFF), (command & GP0_RAW_TEXTURE) != 0);
    }
    gr_set_semi_transparency((command & GP0_SEMI_TRANSPARENT) != 0, int(gpu.semi_transparency));
}

template <int FEATURES>
void triangle() {
    Polygon<FEATURES> p;
    if (p.too_large(0, 1, 2) || !p.place()) {
        return;
    }
    set_state(p.textured && !p.gouraud);
    p.draw(0, 1, 2);
}

// An untextured quad that covers the whole display.
bool draw_full_screen(const Polygon<QUAD>& p) {
    if (!p.is_upright() || p.x[0] > 0 || p.y[0] > 0 || p.x[0] >= p.x[1]) {
        return false;
    }
    GpuDisplayInfo display;
    gpu_get_display_info(&display);
    if (p.x[1] < int(display.width) || p.y[2] < (display.height ? display.height : 240)) {
        return false;
    }
    set_state(false);
    gr_draw_flat_rect(p.x[0] + gpu.draw_offset_x, p.y[0] + gpu.draw_offset_y, p.x[1] - p.x[0],
                      p.y[2] - p.y[0], gp0_color15(p.color[0]));
    return true;
}

// As two triangles a semi-transparent rectangle could show its diagonal.
bool draw_blended_rectangle(const Polygon<QUAD>& p) {
    if (!(gpu.gp0_command[0] & GP0_SEMI_TRANSPARENT) || !p.fills_its_box()) {
        return false;
    }
    auto [left, right] = std::minmax({p.x[0], p.x[1], p.x[2], p.x[3]});
    auto [top, bottom] = std::minmax({p.y[0], p.y[1], p.y[2], p.y[3]});
    gr_draw_flat_rect(left, top, right - left, bottom - top, gp0_color15(p.color[0]));
    return true;
}

// A quad that shows an upright part of its texture, perhaps mirrored or scaled.
bool draw_sprite(const Polygon<TEXTURED | QUAD>& p) {
    if (!p.is_upright() || p.x[0] == p.x[1] || p.y[0] == p.y[2] || p.u[0] != p.u[2] ||
        p.u[1] != p.u[3] || p.v[0] != p.v[1] || p.v[2] != p.v[3]) {
        return false;
    }
    const int left = p.x[0] < p.x[1] ? 0 : 1, top = p.y[0] < p.y[2] ? 0 : 2;
    const int x = p.x[left], width = p.x[1 - left] - x;
    const int y = p.y[top], height = p.y[2 - top] - y;
    const int u0 = p.u[left], u1 = p.u[1 - left], v0 = p.v[top], v1 = p.v[2 - top];
    if (u1 - u0 == width && v1 - v0 == height) {
        gr_draw_textured_rect(x, y, width, height, u0, v0, p.clut_x, p.clut_y, p.texpage);
    } else {
        gr_draw_textured_rect_scaled(x, y, width, height, u0, v0, u1, v1, p.clut_x, p.clut_y,
                                     p.texpage);
    }
    return true;
}

template <int FEATURES>
void quad() {
    Polygon<FEATURES | QUAD> p;
    const bool first = !p.too_large(0, 1, 2), second = !p.too_large(2, 1, 3);
    if (!first && !second) {
        return;
    }
    if constexpr (FEATURES == 0) {
        if (draw_full_screen(p)) {
            return;
        }
    }
    if (!p.place()) {
        return;
    }
    set_state(p.textured && !p.gouraud);
    if constexpr (FEATURES == 0) {
        if (draw_blended_rectangle(p)) {
            return;
        }
    } else if constexpr (FEATURES == TEXTURED) {
        if (draw_sprite(p)) {
            return;
        }
    }
    if (first) {
        p.draw(0, 1, 2);
    }
    if (second) {
        p.draw(2, 1, 3);
    }
}

}  // namespace

void gp0_flat_triangle() {
    triangle<0>();
}
void gp0_textured_triangle() {
    triangle<TEXTURED>();
}
void gp0_gouraud_triangle() {
    triangle<GOURAUD>();
}
void gp0_gouraud_textured_triangle() {
    triangle<TEXTURED | GOURAUD>();
}
void gp0_flat_quad() {
    quad<0>();
}
void gp0_textured_quad() {
    quad<TEXTURED>();
}
void gp0_gouraud_quad() {
    quad<GOURAUD>();
}
void gp0_gouraud_textured_quad() {
    quad<TEXTURED | GOURAUD>();
}
