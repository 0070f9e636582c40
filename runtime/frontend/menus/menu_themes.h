// Colours and spacing of the launcher and of the in-game menus. Any thread.
#pragma once

#include <cstdint>

#include "support/c_linkage.h"

struct ThemeColor {
    float r, g, b, a = 1;
};

struct LauncherTheme {
    ThemeColor bg;
    ThemeColor panel;
    ThemeColor surface;  // of panes and messages
    ThemeColor hover;    // a row under the mouse
    ThemeColor button;
    ThemeColor highlight;  // the selected row
    ThemeColor border;
    ThemeColor accent, accent_active;
    ThemeColor white;
    ThemeColor heading;  // titles and selected values
    ThemeColor text, text_dim;
    ThemeColor ok, warning, info;
    ThemeColor shadow;
    float space_xs, space_s, space_m, space_l;
    float radius_s, radius_l, row_height;
    float body_size;
    float title_size, small_size;
    float focus_width;
    int32_t uppercase_titles;
};

PSX_C_BEGIN

// Null or an unknown name gives the default theme.
const LauncherTheme* launcher_theme_by_name(const char* system);

PSX_C_END

// 0xAARRGGBB, with `opacity` from 0 to 255 for an opaque colour.
uint32_t theme_argb(const ThemeColor& color, int opacity = 255);
