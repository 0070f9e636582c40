// Collects triangles and draws as many as possible at once. Everything that the console's
// primitives can differ in travels with the vertices, so only a few rare states end a batch.
// Private to render/; the thread that draws.
#pragma once

#include <algorithm>

#include "render/hw_device.h"

struct HwBounds {
    float left, top, right, bottom;
};
inline HwBounds hw_bounds(const HwVertex* vertices, int count) {
    HwBounds bounds = {vertices[0].x, vertices[0].y, vertices[0].x, vertices[0].y};
    for (int i = 1; i < count; ++i) {
        bounds.left = std::min(bounds.left, vertices[i].x);
        bounds.right = std::max(bounds.right, vertices[i].x);
        bounds.top = std::min(bounds.top, vertices[i].y);
        bounds.bottom = std::max(bounds.bottom, vertices[i].y);
    }
    return bounds;
}

// `count` is 3, or 6 for two triangles that do not overlap. Where `order_matters`, pixels are drawn
// in two steps, which must not mix with the steps of what lies over them: then only triangles side
// by side share a batch.
void hw_batch_add(const HwVertex* vertices, int count, HwBatchKind kind, bool order_matters);

// `line`: of the caller, for statistics.
void hw_batch_flush(int line = __builtin_LINE());
void hw_batch_forget();  // without drawing it

// The places in the code, by their lines, that had a batch drawn, and how often.
struct HwBatchSite {
    int line;
    uint64_t count;
};
constexpr int HW_MOST_BATCH_SITES = 128;

int hw_batch_sites(bool textured, HwBatchSite* sites, int most);
