// Pictures wider than the console's: which display buffers have one, and how it lies around the
// console's part of it. Every renderer keeps this beside its own surfaces; columns and rows are
// VRAM pixels.
#pragma once

#include <algorithm>
#include <array>

#include "gpu/gpu_ports.h"
#include "gpu/pixel_rect.h"

struct WideCanvases {
    static constexpr int NO_BUFFER = -1, MOST = 4;

    int width = 0, margin = 0;  // 0: the picture is as wide as the console's
    bool has_view = false;      // the world may lie aside in it
    int shift = 0, clip_left = 0, clip_right = 0;
    int target = NO_BUFFER;  // the buffer that is drawn into
    std::array<int, MOST> keys = {NO_BUFFER, NO_BUFFER, NO_BUFFER, NO_BUFFER};

    int console_width() const { return width - 2 * margin; }
    int offset_x() const { return margin + shift - target; }  // of VRAM's columns in the canvas

    // Canvases count from 1; 0: the buffer has none.
    int find(int key) const {
        const auto found = std::find(keys.begin(), keys.end(), key);
        return key == NO_BUFFER || found == keys.end() ? 0 : int(found - keys.begin()) + 1;
    }

    // The buffer's canvas; one that has none yet gets a free place if make(number) agrees.
    template <typename Make>
    int find_or_make(int key, Make&& make) {
        if (const int number = find(key)) {
            return number;
        }
        const auto free = std::find(keys.begin(), keys.end(), NO_BUFFER);
        const int number = int(free - keys.begin()) + 1;
        if (width <= 0 || free == keys.end() || !make(number)) {
            return 0;
        }
        *free = key;
        return number;
    }

    // For canvases that are all gone.
    void configure(int new_width, int new_margin) {
        width = std::max(new_width, 0);
        margin = width ? new_margin : 0;
        target = NO_BUFFER;
        keys.fill(NO_BUFFER);
    }

    // Calls clear(area) for the left (1) and the right margin (2).
    template <typename Clear>
    void for_margins(int sides, int y, int h, Clear&& clear) const {
        const int last = std::min(y + h, VRAM_HEIGHT) - 1;
        if (sides & 1) {
            clear(PixelRect{0, y, margin - 1, last});
        }
        if (sides & 2) {
            clear(PixelRect{width - margin, y, width - 1, last});
        }
    }

    // The margins belong to the drawing area where it reaches the screen's edge.
    PixelRect clip(const PixelRect& area) const {
        const int left = area.x0 - target, right = area.x1 - target;
        return {left <= 0 ? clip_left : left + margin, area.y0,
                right >= console_width() - 1 ? width - 1 - clip_right : right + margin, area.y1};
    }

    // Whether something between these columns is drawn into the canvas. Without a view, the
    // console's own part is copied from VRAM before it is shown, so what lies inside of it is drawn
    // once.
    bool needs(float left, float right) const {
        return has_view || left < float(target) || right > float(target + console_width());
    }

    // False: nothing changes.
    bool set_view(bool enabled, int new_shift, int left, int right) {
        const std::array<int, 3> wanted =
            enabled ? std::array{new_shift, left, right} : std::array{0, 0, 0};
        const bool changes =
            enabled != has_view || wanted != std::array{shift, clip_left, clip_right};
        has_view = enabled;
        shift = wanted[0];
        clip_left = wanted[1];
        clip_right = wanted[2];
        return changes;
    }
};
