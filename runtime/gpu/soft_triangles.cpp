// Triangles. Which pixels belong to one is fixed to the last bit, because the guest reads VRAM back
// and every other renderer is compared with it: edges run in 32.32 fixed point from just under the
// pixel after each corner, the right edge and the bottom row stay out. Colours, texture coordinates
// and perspective weights are interpolated in single precision, first along the edges, then across
// the row, always from the ends and never by adding up steps.
//
// Rows are computed eight pixels at once. Three rare cases go pixel by pixel instead: the bilinear
// filter, perspective, and a triangle that is drawn over the very texels it reads.

#ifdef __SSE2__
#include <emmintrin.h>
#endif

#include <utility>

#include "gpu/soft_state.h"
#include "gpu/vram_dirty.h"

namespace {

typedef float Floats __attribute__((vector_size(16)));

inline Floats truncate(Floats value) {
    return __builtin_convertvector(__builtin_convertvector(value, Ints), Floats);
}

struct Point {
    int x, y;
};

// The x of an edge at any row that it crosses.
struct Edge {
    int64_t x;
    int64_t step;
    int y;

    Edge(Point from, Point to)
        : x((int64_t(from.x) << 32) + ((int64_t(1) << 32) - (1 << 11))), step(0), y(from.y) {
        int height = to.y - from.y, width = to.x - from.x;
        if (height > 0) {
            int round_out = width < 0 ? 1 - height : width > 0 ? height - 1 : 0;
            // Both numbers fit a double's 53 bits, so the quotient truncates as an integer one
            // would.
            step = int64_t((double(width) * 4294967296.0 + round_out) / height);
        }
    }

    int64_t at(int row) const { return x + step * (row - y); }
};

// The corners from top to bottom, by their index in the guest's order.
struct Order {
    int top = 0, middle, bottom;

    explicit Order(const Point (&p)[3]) {
        if (p[1].y < p[0].y) {
            top = 1;
        }
        if (p[2].y < p[top].y) {
            top = 2;
        }
        middle = top == 0 ? 1 : 0;
        bottom = 3 - top - middle;
        if (p[bottom].y < p[middle].y) {
            std::swap(middle, bottom);
        }
    }
};

// One row of a triangle, before clipping: pixels left..right - 1.
struct Row {
    int y;
    int left, right;
    int from, to;       // what of it lies inside the clip; to is exclusive
    bool long_is_left;  // the edge from top to bottom bounds the row on its left
    bool upper;         // the other one leads from the top to the middle
};

template <typename Draw>
inline void for_each_row(const SwSurface& surface, const Point (&p)[3], const Order& order,
                         Draw&& draw) {
    const Point top = p[order.top], middle = p[order.middle], bottom = p[order.bottom];
    const int first = std::max(top.y, surface.clip.y0);
    const int end = std::min(bottom.y, surface.clip.y1 + 1);
    if (first >= end) {
        return;
    }
    const Edge long_edge(top, bottom);
    Edge short_edge = first < middle.y ? Edge(top, middle) : Edge(middle, bottom);
    int64_t long_x = long_edge.at(first), short_x = short_edge.at(first);
    for (int y = first; y < end; ++y, long_x += long_edge.step, short_x += short_edge.step) {
        if (y == middle.y) {
            short_edge = Edge(middle, bottom);
            short_x = short_edge.x;
        }
        const int a = int(long_x >> 32), b = int(short_x >> 32);
        Row row = {y, std::min(a, b), std::max(a, b), 0, 0, a <= b, y < middle.y};
        row.from = std::max(row.left, surface.clip.x0);
        row.to = std::min(row.right, surface.clip.x1 + 1);
        if (row.from < row.to) {
            draw(row);
        }
    }
    if (surface.pixels == sw.vram) {
        gpu_vram_dirty_mark_rows(first, end - first);
    }
}

// Up to four values for each corner, interpolated along the edges: what stands at the left end of a
// row, and how much further the right end is.
class EdgeValues {
  public:
    EdgeValues(const Point (&p)[3], const Order& order, const Floats (&corners)[3])
        : long_(p, order.top, order.bottom, corners),
          upper_(p, order.top, order.middle, corners),
          lower_(p, order.middle, order.bottom, corners) {}

    struct Ends {
        Floats left, span;
    };

    template <bool WHOLE_NUMBERS = false>
    Ends at(const Row& row) const {
        Floats a = long_.at<WHOLE_NUMBERS>(row.y);
        Floats b = (row.upper ? upper_ : lower_).template at<WHOLE_NUMBERS>(row.y);
        return row.long_is_left ? Ends{a, b - a} : Ends{b, a - b};
    }

  private:
    struct Line {
        Floats start, difference;
        int y;
        float height;

        Line(const Point (&p)[3], int from, int to, const Floats (&corners)[3])
            : start(corners[from]),
              difference(corners[to] - corners[from]),
              y(p[from].y),
              height(float(std::max(p[to].y - p[from].y, 1))) {}

        template <bool WHOLE_NUMBERS>
        Floats at(int row) const {
            Floats change = difference * (float(row - y) / height);
            return start + (WHOLE_NUMBERS ? truncate(change) : change);
        }
    };

    Line long_, upper_, lower_;
};

// How far eight pixels from `x` on stand between the ends of their row: 0 left, 1 right.
struct Positions {
    Floats low, high;

    Positions(int x, const Row& row) {
        constexpr Floats lanes = {0, 1, 2, 3};
        const float width = float(row.right - row.left), start = float(x - row.left);
        low = (lanes + start) / width;
        high = (lanes + (start + 4)) / width;
    }
};

// Eight interpolated values, truncated to integers.
struct Eight {
    Ints low, high;

    Eight(float left, float span, const Positions& at)
        : low(__builtin_convertvector(left + span * at.low, Ints)),
          high(__builtin_convertvector(left + span * at.high, Ints)) {}

    Pixels pixels() const {
#ifdef __SSE2__
        return Pixels(_mm_packs_epi32(__m128i(low), __m128i(high)));
#else
        Pixels result = {};
        for (int i = 0; i < 4; ++i) {
            result[i] = uint16_t(low[i]);
            result[i + 4] = uint16_t(high[i]);
        }
        return result;
#endif
    }
};

// --- Without texture ----------------------------------------------------------------------------

void flat_pass(const SwSurface& surface, const Point (&p)[3], uint16_t color) {
    const SwMaskRule mask;
    if (!sw.semi_enabled && !sw.mask_check) {
        for_each_row(surface, p, Order(p), [&](const Row& row) {
            sw_fill_row(surface.row(row.y) + row.from, row.to - row.from, color | mask.set);
        });
        return;
    }
    const Pixels colors = Pixels{} + color;
    sw_with_blend([&](auto mode) {
        for_each_row(surface, p, Order(p), [&](const Row& row) {
            uint16_t* pixels = surface.row(row.y);
            for (int x = row.from; x < row.to; x += LANES) {
                SwGroup group(x, row.to, surface.width);
                sw_put_colors<decltype(mode)::value>(pixels + group.x, group.active, colors, mask);
            }
        });
    });
}

void gouraud_pass(const SwSurface& surface, const Point (&p)[3], const Floats (&colors)[3]) {
    const SwMaskRule mask;
    const Order order(p);
    const EdgeValues values(p, order, colors);
    sw_with_blend([&](auto mode) {
        for_each_row(surface, p, order, [&](const Row& row) {
            uint16_t* pixels = surface.row(row.y);
            const EdgeValues::Ends ends = values.at<true>(row);
            for (int x = row.from; x < row.to; x += LANES) {
                SwGroup group(x, row.to, surface.width);
                Positions at(group.x, row);
                // The change is truncated, not the sum: where a colour falls they differ.
                Pixels channel[3];
                for (int i = 0; i < 3; ++i) {
                    channel[i] = Eight(0, ends.span[i], at).pixels() + uint16_t(ends.left[i]);
                }
                sw_put_colors<decltype(mode)::value>(
                    pixels + group.x, group.active,
                    channel[0] | (channel[1] << 5) | (channel[2] << 10), mask);
            }
        });
    });
}

// --- With texture -------------------------------------------------------------------------------

enum Shading { SHADING_RAW, SHADING_FLAT, SHADING_SMOOTH };

// Everything about a textured triangle that is the same in every pass.
struct TexturedTriangle {
    SwTexture texture;
    Floats coordinates[3];  // u, v
    Floats colors[3];       // 5-bit red, green, blue of each corner; SHADING_SMOOTH only
    Shading shading;
    PixelRect texels;  // u and v of the corners
    SwTexelLimits limits;
};

template <TextureDepth DEPTH, Shading SHADING, Blend MODE>
void textured_rows(const SwSurface& surface, const Point (&p)[3], const TexturedTriangle& t) {
    const SwMaskRule mask;
    const Order order(p);
    const EdgeValues coordinates(p, order, t.coordinates);
    const EdgeValues colors(p, order, SHADING == SHADING_SMOOTH ? t.colors : t.coordinates);
    const SwTexture texture = t.texture;
    const SwTextureWindow window = sw.window;
    for_each_row(surface, p, order, [&](const Row& row) {
        uint16_t* pixels = surface.row(row.y);
        const EdgeValues::Ends uv = coordinates.at(row);
        const EdgeValues::Ends rgb = SHADING == SHADING_SMOOTH ? colors.at(row) : uv;
        for (int x = row.from; x < row.to; x += LANES) {
            SwGroup group(x, row.to, surface.width);
            Positions at(group.x, row);
            const Eight u(uv.left[0], uv.span[0], at), v(uv.left[1], uv.span[1], at);
            const Ints us[2] = {window.u(u.low), window.u(u.high)};
            const Ints places[2] = {texture.row(window.v(v.low)) | texture.column<DEPTH>(us[0]),
                                    texture.row(window.v(v.high)) | texture.column<DEPTH>(us[1])};
            uint16_t fetched[LANES];
            sw_for_each_lane([&](int i) {
                fetched[i] = texture.read<DEPTH>(places[i / 4][i % 4], us[i / 4][i % 4]);
            });
            const Pixels texels = sw_load(fetched);
            Pixels shaded = texels & COLOR_BITS;
            if constexpr (SHADING == SHADING_FLAT) {
                shaded = modulate_color<Pixels>(shaded, Pixels{} + sw.mod_r, Pixels{} + sw.mod_g,
                                                Pixels{} + sw.mod_b);
            } else if constexpr (SHADING == SHADING_SMOOTH) {
                shaded =
                    modulate_color<Pixels>(shaded, Eight(rgb.left[0], rgb.span[0], at).pixels(),
                                           Eight(rgb.left[1], rgb.span[1], at).pixels(),
                                           Eight(rgb.left[2], rgb.span[2], at).pixels());
            }
            sw_put_texels<MODE>(pixels + group.x, group.active, texels, shaded, mask);
        }
    });
}

void textured_pixels(const SwSurface& surface, const Point (&p)[3], const TexturedTriangle& t) {
    const Order order(p);
    const EdgeValues coordinates(p, order, t.coordinates);
    const EdgeValues colors(p, order, t.colors);
    Floats weighted[3];
    for (int i = 0; i < 3; ++i) {
        float q = sw.perspective_pending ? sw.perspective_q[i] : 0;
        weighted[i] = Floats{t.coordinates[i][0] * q, t.coordinates[i][1] * q, q, 0};
    }
    const EdgeValues perspective(p, order, weighted);
    const float offset = sw_filter_offset(surface.scale);
    for_each_row(surface, p, order, [&](const Row& row) {
        uint16_t* pixels = surface.row(row.y);
        const EdgeValues::Ends uv = coordinates.at(row), rgb = colors.at(row),
                               uvq = perspective.at(row);
        for (int x = row.from; x < row.to; ++x) {
            const float at = float(x - row.left) / float(row.right - row.left);
            Floats place = uv.left + uv.span * at;
            if (sw.perspective_pending) {
                Floats weight = uvq.left + uvq.span * at;
                if (weight[2] > 1e-12f) {
                    place = weight / weight[2];
                }
            }
            uint16_t texel =
                sw.filter_active
                    ? sw_fetch_filtered(t.texture, t.limits, place[0] + offset, place[1] + offset)
                    : t.texture.fetch(int(place[0]), int(place[1]));
            if (t.shading == SHADING_SMOOTH) {
                Floats color = rgb.left + rgb.span * at;
                sw_put_texel(pixels[x], texel, int(color[0]), int(color[1]), int(color[2]), false);
            } else {
                sw_put_texel(pixels[x], texel, sw.mod_r, sw.mod_g, sw.mod_b, sw.raw_texture);
            }
        }
    });
}

void textured_pass(const SwSurface& surface, const Point (&p)[3], const TexturedTriangle& t) {
    bool reads_itself = false;
    if (surface.pixels == sw.vram) {
        PixelRect drawn = {std::min({p[0].x, p[1].x, p[2].x}), std::min({p[0].y, p[1].y, p[2].y}),
                           std::max({p[0].x, p[1].x, p[2].x}), std::max({p[0].y, p[1].y, p[2].y})};
        reads_itself = t.texture.lies_in(drawn.within(surface.clip), t.texels);
    }
    if (sw.filter_active || sw.perspective_pending || reads_itself) {
        textured_pixels(surface, p, t);
        return;
    }
    sw_with_depth(t.texture.depth, [&](auto depth) {
        sw_with_blend([&](auto mode) {
            constexpr TextureDepth DEPTH = decltype(depth)::value;
            constexpr Blend MODE = decltype(mode)::value;
            switch (t.shading) {
                case SHADING_RAW:
                    return textured_rows<DEPTH, SHADING_RAW, MODE>(surface, p, t);
                case SHADING_FLAT:
                    return textured_rows<DEPTH, SHADING_FLAT, MODE>(surface, p, t);
                default:
                    return textured_rows<DEPTH, SHADING_SMOOTH, MODE>(surface, p, t);
            }
        });
    });
}

// --- Passes -------------------------------------------------------------------------------------

int scale_precise(int32_t fixed, int scale) {
    int64_t value = int64_t(fixed) * scale;
    return value >= 0 ? int((value + 0x8000) >> 16) : -int((0x8000 - value) >> 16);
}

void forget_announcements() {
    sw.precise_pending = sw.perspective_pending = false;
}

// Draws into every surface, with the corners in that surface's pixels, and uses up what was
// announced for this triangle.
template <typename Pass>
void for_each_pass(const Point (&p)[3], Pass&& pass) {
    sw_for_each_surface([&](const SwSurface& surface) {
        const int s = surface.scale;
        Point scaled[3];
        for (int i = 0; i < 3; ++i) {
            scaled[i] =
                sw.precise_pending && surface.pixels != sw.vram
                    ? Point{scale_precise(sw.precise_x[i], s), scale_precise(sw.precise_y[i], s)}
                    : Point{p[i].x * s, p[i].y * s};
        }
        pass(surface, scaled);
    });
    forget_announcements();
}

// Twice the signed area; 0 for three corners on one line.
int64_t doubled_area(const Point (&p)[3]) {
    return int64_t(p[1].x - p[0].x) * (p[2].y - p[0].y) -
           int64_t(p[2].x - p[0].x) * (p[1].y - p[0].y);
}

void draw_textured(const Point (&p)[3], const int (&u)[3], const int (&v)[3], TexturedTriangle& t) {
    if (doubled_area(p) == 0) {
        forget_announcements();
        return;
    }
    for (int i = 0; i < 3; ++i) {
        t.coordinates[i] = Floats{float(u[i]), float(v[i]), 0, 0};
    }
    auto [u_low, u_high] = std::minmax({u[0], u[1], u[2]});
    auto [v_low, v_high] = std::minmax({v[0], v[1], v[2]});
    t.texels = {u_low, v_low, u_high, v_high};
    if (sw.filter_active) {
        const int x[3] = {p[0].x, p[1].x, p[2].x}, y[3] = {p[0].y, p[1].y, p[2].y};
        const bool flat = !sw.perspective_pending;
        t.limits = {{u_low, u_high, flat ? texel_growth(x, y, u) : 0},
                    {v_low, v_high, flat ? texel_growth(x, y, v) : 0}};
    }
    for_each_pass(p, [&](const SwSurface& surface, const Point(&scaled)[3]) {
        textured_pass(surface, scaled, t);
    });
}

}  // namespace

void sw_draw_flat_triangle(int x0, int y0, int x1, int y1, int x2, int y2, uint16_t color) {
    for_each_pass(
        {{x0, y0}, {x1, y1}, {x2, y2}},
        [&](const SwSurface& surface, const Point(&p)[3]) { flat_pass(surface, p, color); });
}

void sw_draw_gouraud_triangle(int x0, int y0, uint16_t c0, int x1, int y1, uint16_t c1, int x2,
                              int y2, uint16_t c2) {
    auto channels = [](uint16_t c) {
        return Floats{float(c & 31), float(c >> 5 & 31), float(c >> 10 & 31), 0};
    };
    const Floats colors[3] = {channels(c0), channels(c1), channels(c2)};
    for_each_pass(
        {{x0, y0}, {x1, y1}, {x2, y2}},
        [&](const SwSurface& surface, const Point(&p)[3]) { gouraud_pass(surface, p, colors); });
}

void sw_draw_textured_triangle(int x0, int y0, int u0, int v0, int x1, int y1, int u1, int v1,
                               int x2, int y2, int u2, int v2, uint16_t clut_x, uint16_t clut_y,
                               uint16_t texpage) {
    const bool neutral = sw.mod_r == 16 && sw.mod_g == 16 && sw.mod_b == 16;
    TexturedTriangle t = {SwTexture(clut_x, clut_y, texpage),
                          {},
                          {},
                          sw.raw_texture || neutral ? SHADING_RAW : SHADING_FLAT,
                          {},
                          {}};
    draw_textured({{x0, y0}, {x1, y1}, {x2, y2}}, {u0, u1, u2}, {v0, v1, v2}, t);
}

void sw_draw_shaded_textured_triangle(int x0, int y0, int u0, int v0, uint32_t c0, int x1, int y1,
                                      int u1, int v1, uint32_t c1, int x2, int y2, int u2, int v2,
                                      uint32_t c2, uint16_t clut_x, uint16_t clut_y,
                                      uint16_t texpage) {
    auto channels = [](uint32_t c) {
        return Floats{float(c >> 3 & 31), float(c >> 11 & 31), float(c >> 19 & 31), 0};
    };
    TexturedTriangle t = {SwTexture(clut_x, clut_y, texpage),
                          {},
                          {channels(c0), channels(c1), channels(c2)},
                          SHADING_SMOOTH,
                          {},
                          {}};
    draw_textured({{x0, y0}, {x1, y1}, {x2, y2}}, {u0, u1, u2}, {v0, v1, v2}, t);
}
