// Notices games that draw two players side by side: the drawing area then covers the left half of
// the display and the right half in turn. Widescreen asks, because each half is a picture of its
// own. Private to the GPU; emulation thread only.
#pragma once

#include <cstdint>

struct SplitScreen {
    // Frames since a drawing area covered that half; 255: long ago.
    uint8_t left_frames = 255, right_frames = 255;
    // What the frame being drawn has shown so far.
    bool left_seen = false, right_seen = false;
    uint16_t width = 0, height = 0;  // of the display when it was looked at; 0: not yet
    // ... and in the frame before.
    uint16_t last_width = 0, last_height = 0;

    // Called for every new drawing area.
    void note_draw_area();
    void end_frame();

    bool active() const { return left_frames <= 8 && right_frames <= 8; }
};

extern SplitScreen g_split_screen;
