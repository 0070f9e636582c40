#include "gpu/cut_polygons.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "enhance/widescreen.h"
#include "gpu/gpu_registers.h"
#include "gpu/precise_vertices.h"
#include "gpu/renderer_table.h"
#include "mods/plugin_api.h"

namespace {

constexpr double NEAREST = 1;  // in the game's units

enum { X, Y, W, U, V, RED, GREEN, BLUE, PARTS };
using Corner = std::array<double, PARTS>;

struct Polygon {
    static constexpr int MOST = 3 + 5;  // each of the five planes may add one
    Corner corners[MOST];
    int count = 0;

    void add(const Corner& corner) { corners[count++] = corner; }

    // Keeps what lies on the plane's positive side.
    template <typename Distance>
    void cut(Distance distance) {
        const Polygon whole = *this;
        count = 0;
        for (int i = 0; i < whole.count; ++i) {
            const Corner &from = whole.corners[i], &to = whole.corners[(i + 1) % whole.count];
            const double before = distance(from), behind = distance(to);
            if (before >= 0) {
                add(from);
            }
            if ((before >= 0) != (behind >= 0)) {
                Corner edge;
                for (int part = 0; part < PARTS; ++part) {
                    edge[part] = from[part] + before / (before - behind) * (to[part] - from[part]);
                }
                add(edge);
            }
        }
    }
};

Corner corner_of(const DrawVertex& vertex, const PgxpProjection& place) {
    return {place.x,
            place.y,
            place.w,
            double(vertex.u),
            double(vertex.v),
            double(vertex.color & 255),
            double(vertex.color >> 8 & 255),
            double(vertex.color >> 16 & 255)};
}

DrawVertex vertex_of(const Corner& corner, double nearest) {
    const double x = corner[X] / corner[W], y = corner[Y] / corner[W];
    const double u = std::floor(corner[U]), v = std::floor(corner[V]);
    const auto channel = [&corner](int part) { return uint32_t(std::lround(corner[part])); };
    DrawVertex vertex = {};
    vertex.x = int32_t(std::floor(x));
    vertex.y = int32_t(std::floor(y));
    vertex.u = int16_t(u);
    vertex.v = int16_t(v);
    vertex.color = channel(RED) | channel(GREEN) << 8 | channel(BLUE) << 16;
    vertex.precise_x = int32_t(std::floor(x * 65536));
    vertex.precise_y = int32_t(std::floor(y * 65536));
    vertex.weight = float(nearest / corner[W]);
    vertex.depth = float(corner[W]);
    vertex.uv_parts[0] = uint16_t((corner[U] - u) * 65536);
    vertex.uv_parts[1] = uint16_t((corner[V] - v) * 65536);
    return vertex;
}

// Whether the console had to put the corner somewhere else.
bool is_cut_off(uint32_t word, const PgxpProjection& place) {
    constexpr int LEAST = -1024, MOST = 1023;
    const int x = int32_t(word << 21) >> 21, y = int32_t(word << 5) >> 21;
    return place.w < place.k || x == LEAST || x == MOST || y == LEAST || y == MOST;
}

// Of extra render passes, for textured polygons: how many there were and were drawn here, and which
// corner it was whose place nobody knew.
void count_missing_corner(int corner) {
    constexpr const char* NAMES[] = {"vr.projective.miss0", "vr.projective.miss1",
                                     "vr.projective.miss2"};
    psx_mod_counter_add(NAMES[std::min(corner, 2)], 1);
}

}  // namespace

void gpu_draw_cut_triangle(const DrawCommand& command, const int (&triangle)[3],
                           const PgxpProjection* corners, const PixelRect& area,
                           void (*draw)(const DrawCommand& piece)) {
    Polygon polygon;
    for (const int corner : triangle) {
        polygon.add(corner_of(command.vertices[corner], corners[corner]));
    }
    // One pixel more on each side hides the cuts.
    const double left = area.x0 - 1, top = area.y0 - 1, right = area.x1 + 2, bottom = area.y1 + 2;
    polygon.cut([](const Corner& c) { return c[W] - NEAREST; });
    polygon.cut([left](const Corner& c) { return c[X] - left * c[W]; });
    polygon.cut([right](const Corner& c) { return right * c[W] - c[X]; });
    polygon.cut([top](const Corner& c) { return c[Y] - top * c[W]; });
    polygon.cut([bottom](const Corner& c) { return bottom * c[W] - c[Y]; });

    DrawCommand piece = command;
    piece.corners = 3;
    piece.halves = 1;
    piece.flags = uint8_t((command.flags & (DRAW_TEXTURED | DRAW_RAW | DRAW_SHADED)) |
                          DRAW_PRECISE | DRAW_DEPTH);
    if (command.has(DRAW_TEXTURED)) {
        piece.flags |= DRAW_PERSPECTIVE | DRAW_PARTS;
    }
    for (int i = 1; i + 1 < polygon.count; ++i) {
        const Corner* const fan[3] = {&polygon.corners[0], &polygon.corners[i],
                                      &polygon.corners[i + 1]};
        const double nearest = std::min({(*fan[0])[W], (*fan[1])[W], (*fan[2])[W]});
        for (int corner = 0; corner < 3; ++corner) {
            piece.vertices[corner] = vertex_of(*fan[corner], nearest);
        }
        piece.measure();
        draw(piece);
    }
}

bool gpu_draw_around_eye(const DrawCommand& command, const uint32_t* words) {
    const bool in_pass = gpu_render_projective_enabled();
    if (command.source == GPU_NO_SOURCE || !(in_pass || gpu_corrects_wide_projection())) {
        return false;
    }
    // Seen from another eye, nothing with a texture is a flat picture.
    const bool drawn_in_any_case = in_pass && command.has(DRAW_TEXTURED);
    if (drawn_in_any_case) {
        psx_mod_counter_add("vr.projective.packet", 1);
    }
    PgxpProjection corners[4];
    bool cut_off = false;
    for (int i = 0; i < command.corners; ++i) {
        const uint32_t word = words[command.vertex_word(i)];
        PgxpProjection& corner = corners[i];
        if (!pgxp_load_projection(command.vertex_source(i), word, &corner)) {
            if (drawn_in_any_case) {
                count_missing_corner(i);
            }
            return false;
        }
        cut_off |= is_cut_off(word, corner);
        corner.x += float(gpu.draw_offset_x) * corner.w;
        corner.y += float(gpu.draw_offset_y) * corner.w;
    }
    if (drawn_in_any_case) {
        psx_mod_counter_add("vr.projective.draw", 1);
    } else if (!cut_off) {
        return false;
    }
    ws_note_polygon(command.bounds.x0, command.bounds.x1);
    const int margin = ws_draw_area_reach();
    const PixelRect area = {int(gpu.draw_area_left) - margin, int(gpu.draw_area_top),
                            int(gpu.draw_area_right) + margin, int(gpu.draw_area_bottom)};
    command.for_each_triangle([&](const int(&triangle)[3]) {
        gpu_draw_cut_triangle(command, triangle, corners, area, gr_draw);
    });
    return true;
}
