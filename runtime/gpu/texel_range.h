// The texels that a primitive shows along one axis of its texture. Replacement textures are found
// by them, and filters stay inside them, so that a picture never mixes with its neighbours.
#pragma once

#include <algorithm>
#include <cstdint>

#include "gpu/draw_command.h"

// From `low` to `high`, without the last texel in the direction in which the coordinate grows
// (> 0) or shrinks (< 0): that one belongs to the pixel after the edge.
struct TexelRange {
    int low = 0, high = 255;

    TexelRange() = default;
    TexelRange(int a, int b, int64_t growth) : low(std::min(a, b)), high(std::max(a, b)) {
        if (low < high && growth > 0) {
            --high;
        }
        if (low < high && growth < 0) {
            ++low;
        }
        const bool one_page = (low ^ high) < 256;
        low = one_page ? low & 255 : 0;
        high = one_page ? high & 255 : 255;
    }
};

// In which direction a texture coordinate grows over the picture, when it changes along one screen
// axis only; 0 otherwise, and for three corners on one line.
inline int64_t texel_growth(const int (&x)[3], const int (&y)[3], const int (&t)[3]) {
    const int64_t area =
        int64_t(x[1] - x[0]) * (y[2] - y[0]) - int64_t(x[2] - x[0]) * (y[1] - y[0]);
    const int64_t along_x = int64_t(t[0]) * (y[1] - y[2]) + int64_t(t[1]) * (y[2] - y[0]) +
                            int64_t(t[2]) * (y[0] - y[1]);
    const int64_t along_y = int64_t(t[0]) * (x[2] - x[1]) + int64_t(t[1]) * (x[0] - x[2]) +
                            int64_t(t[2]) * (x[1] - x[0]);
    const int64_t only = along_x == 0 ? along_y : along_y == 0 ? along_x : 0;
    return area < 0 ? -only : area > 0 ? only : 0;
}

// The texels that one triangle of a polygon shows, and in which direction they grow.
struct DrawTexels {
    int64_t u_growth = 0, v_growth = 0;
    TexelRange u, v;

    DrawTexels(const DrawCommand& command, const int (&corners)[3]) {
        int x[3], y[3], us[3], vs[3];
        for (int i = 0; i < 3; ++i) {
            const DrawVertex& vertex = command.vertices[corners[i]];
            x[i] = vertex.x;
            y[i] = vertex.y;
            us[i] = vertex.u;
            vs[i] = vertex.v;
        }
        if (!command.has(DRAW_PERSPECTIVE)) {
            u_growth = texel_growth(x, y, us);
            v_growth = texel_growth(x, y, vs);
        }
        u = {std::min({us[0], us[1], us[2]}), std::max({us[0], us[1], us[2]}), u_growth};
        v = {std::min({vs[0], vs[1], vs[2]}), std::max({vs[0], vs[1], vs[2]}), v_growth};
    }
};
