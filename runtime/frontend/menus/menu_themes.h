// Colours and spacing of the launcher and of the in-game menus. Any thread.
#pragma once

#include <cstdint>

struct ThemeColor {
    float r, g, b, a = 1;
};

struct LauncherTheme {
    ThemeColor bg;
    ThemeColor panel;
    ThemeColor panel_alt;  // of panes and messages
    ThemeColor surface;    // a row under the mouse
    ThemeColor frame;
    ThemeColor frame_hover;  // the selected row
    ThemeColor border;
    ThemeColor accent, accent_strong;
    ThemeColor on_accent;
    ThemeColor accent_alt;  // titles and selected values
    ThemeColor text, text_dim;
    ThemeColor ok, warn, info;
    ThemeColor shadow;
    float space_xs, space_sm, space_md, space_lg;
    float radius_sm, radius_md, row_height;
    float font_size;
    float button_height, small_size;
    float focus_ring_width;
    int32_t crt_scanlines;
};

// Null or an unknown name gives the default theme.
const LauncherTheme* launcher_theme_by_name(const char* system);

// 0xAARRGGBB, with `opacity` from 0 to 255 for an opaque colour.
uint32_t theme_argb(const ThemeColor& color, int opacity = 255);
