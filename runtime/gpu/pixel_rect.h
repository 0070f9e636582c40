// A rectangle of pixels, in VRAM or on a finer surface.
#pragma once

#include <algorithm>

struct PixelRect {
    int x0, y0, x1, y1;  // inclusive; nothing when an end lies before its start

    bool operator==(const PixelRect&) const = default;
    bool empty() const { return x1 < x0 || y1 < y0; }
    bool overlaps(const PixelRect& other) const {
        return x0 <= other.x1 && other.x0 <= x1 && y0 <= other.y1 && other.y0 <= y1;
    }
    bool contains(const PixelRect& other) const {
        return x0 <= other.x0 && other.x1 <= x1 && y0 <= other.y0 && other.y1 <= y1;
    }
    PixelRect within(const PixelRect& other) const {
        return {std::max(x0, other.x0), std::max(y0, other.y0), std::min(x1, other.x1),
                std::min(y1, other.y1)};
    }
};
