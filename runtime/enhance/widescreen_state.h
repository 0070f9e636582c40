// The engine's own state. Private to runtime/enhance; emulation thread only.
#pragma once

#include <cstdint>
#include <vector>

#include "core/time/frame_count.h"
#include "enhance/widescreen.h"
#include "enhance/widescreen_game.h"

// Frames in which something was seen: the last one, and the last that followed upon another.
struct FrameStreak {
    static constexpr uint64_t NEVER = uint64_t(-1000);
    uint64_t last = NEVER, second = NEVER;

    // False when it is known of this frame.
    bool note() {
        if (last == s_frame_count) {
            return false;
        }
        second = last + 1 == s_frame_count ? s_frame_count : second;
        last = s_frame_count;
        return true;
    }
    static bool within(uint64_t frame, uint64_t frames) { return s_frame_count - frame < frames; }
};

// The game is where it wants to be while the word at an address has one of the values.
struct StateGate {
    uint32_t address;
    const std::vector<uint32_t>& values;

    bool exists() const { return address != 0 && !values.empty(); }
    bool is_open() const;
};

struct WideView {
    int left, right;  // columns that are seen beyond the console's picture
    int shift;        // of the world, to the right
    int left_pad, right_pad;
};

struct WidescreenState {
    WidescreenGame game;
    int mode = WIDESCREEN_OFF;
    int aspect_width = 4, aspect_height = 3;
    int squash_numerator = 1, squash_denominator = 1;  // how much wider the aspect is
    bool local_view_only = false;
    int margin_override = -1;    // negative: none
    bool hud_tag_rects = false;  // hud corners: those that have tags, too

    // What the GTE and the GPU have noticed.
    uint64_t counted_frame = FrameStreak::NEVER;
    uint32_t projections = 0, projections_before = 0;
    uint32_t seen_vertices = 0;      // of those that the GTE counts
    FrameStreak crowded, populated;  // 512 and 48 projections
    uint64_t projected = FrameStreak::NEVER;
    uint64_t sprite_tagged = FrameStreak::NEVER;
    uint32_t wide_polygons = 0, wide_polygons_before = 0;
    uint64_t wide_polygons_frame = FrameStreak::NEVER;
    FrameStreak spread;  // at least four polygons reached beyond the console's picture

    bool manual_anchor = false;
    uint32_t camera = 0, camera_minimum = 0, camera_maximum = 0, camera_enable = 0;
    bool has_bounds = false;  // instead of the guest's
    int minimum = 0, maximum = 0;
    WideView view = {};
    uint64_t view_frame = FrameStreak::NEVER;

    bool is_wider() const { return 3 * aspect_width > 4 * aspect_height; }
    StateGate gameplay() const { return {game.gameplay_state_addr, game.gameplay_state_values}; }
    bool squashes() const { return squash_numerator != squash_denominator; }
    bool follows_camera() const {
        return camera && camera_minimum && camera_maximum && camera_enable;
    }
};

extern WidescreenState widescreen;

void ws_set_local_viewport(const WidescreenLocalViewport& viewport);

// As it was sampled, or in the middle. Columns count from the console's picture.
WideView ws_view_now();
int ws_view_shift();

// The local half of a split screen is shown alone, in a wide surface.
bool ws_local_viewport_is_wide();
