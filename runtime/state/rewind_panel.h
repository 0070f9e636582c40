// The picture of the panel in which the player steps through the past. One thread.
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>

inline constexpr int REWIND_PANEL_WIDTH = 640, REWIND_PANEL_HEIGHT = 176;

struct RewindPanel {
    size_t moments;   // how many there are to choose from
    size_t selected;  // the one in the middle
    uint32_t tick;    // its frame number

    // 128 x 96 pixels of one moment.
    std::function<uint32_t*(size_t moment)> thumbnail;
};

// 0xAARRGGBB.
void draw_rewind_panel(const RewindPanel& panel, uint32_t* pixels);
