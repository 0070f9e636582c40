#include "frontend/menus/menu_themes.h"

#include <strings.h>

#include <cstring>

namespace {

// The part that differs between themes.
struct Palette {
    ThemeColor bg, panel, panel_alt, surface, frame, frame_hover, border;
    ThemeColor accent, accent_strong;
    ThemeColor text, text_dim;
};

constexpr LauncherTheme theme(const Palette& colors, bool crt_scanlines) {
    return {.bg = colors.bg,
            .panel = colors.panel,
            .panel_alt = colors.panel_alt,
            .surface = colors.surface,
            .frame = colors.frame,
            .frame_hover = colors.frame_hover,
            .border = colors.border,
            .accent = colors.accent,
            .accent_strong = colors.accent_strong,
            .on_accent = {1, 1, 1},
            .accent_alt = colors.accent,
            .text = colors.text,
            .text_dim = colors.text_dim,
            .ok = {0.275f, 0.890f, 0.608f},
            .warn = {0.961f, 0.698f, 0.235f},
            .info = {0.220f, 0.882f, 0.902f},
            .shadow = {0, 0, 0, 0.18f},
            .space_xs = 4,
            .space_sm = 8,
            .space_md = 16,
            .space_lg = 24,
            .radius_sm = 6,
            .radius_md = 14,
            .row_height = 44,
            .font_size = 18,
            .button_height = 34,
            .small_size = 13,
            .focus_ring_width = 2.5f,
            .crt_scanlines = crt_scanlines};
}

constexpr Palette PSX = {.bg = {0.039f, 0.047f, 0.078f},
                         .panel = {0.063f, 0.078f, 0.122f},
                         .panel_alt = {0.071f, 0.094f, 0.149f},
                         .surface = {0.110f, 0.153f, 0.251f},
                         .frame = {0.086f, 0.114f, 0.180f},
                         .frame_hover = {0.129f, 0.176f, 0.271f},
                         .border = {0.157f, 0.196f, 0.282f},
                         .accent = {0.180f, 0.490f, 1.000f},
                         .accent_strong = {0.102f, 0.353f, 0.839f},
                         .text = {0.910f, 0.925f, 0.961f},
                         .text_dim = {0.494f, 0.541f, 0.639f}};

constexpr Palette USUAL = {.bg = {0.039f, 0.051f, 0.086f},
                           .panel = {0.071f, 0.090f, 0.145f},
                           .panel_alt = {0.078f, 0.102f, 0.157f},
                           .surface = {0.125f, 0.165f, 0.243f},
                           .frame = {0.106f, 0.137f, 0.208f},
                           .frame_hover = {0.145f, 0.188f, 0.278f},
                           .border = {0.169f, 0.208f, 0.314f},
                           .accent = {0.604f, 0.361f, 1.000f},
                           .accent_strong = {0.431f, 0.247f, 0.812f},
                           .text = {0.925f, 0.933f, 0.965f},
                           .text_dim = {0.529f, 0.565f, 0.659f}};

constexpr Palette with_accent(ThemeColor accent) {
    Palette palette = USUAL;
    palette.accent = accent;
    palette.accent_strong = {accent.r * 0.7f, accent.g * 0.7f, accent.b * 0.7f};
    return palette;
}

// Longer names come before those that they begin with.
constexpr struct {
    const char* begins_with;
    LauncherTheme theme;
} THEMES[] = {
    {"ps", theme(PSX, false)},
    {"gba", theme(with_accent({0.435f, 0.451f, 1.000f}), true)},
    {"gbc", theme(with_accent({0.200f, 0.780f, 0.650f}), true)},
    {"gb", theme(with_accent({0.560f, 0.740f, 0.200f}), true)},
    {"ge", theme(with_accent({0.300f, 0.580f, 0.900f}), true)},
    {"nds", theme(with_accent({0.550f, 0.680f, 0.820f}), true)},
    {"n64", theme(with_accent({0.980f, 0.720f, 0.180f}), true)},
    {"nes", theme(with_accent({0.900f, 0.250f, 0.270f}), true)},
};
constexpr LauncherTheme DEFAULT_THEME = theme(USUAL, true);

}  // namespace

const LauncherTheme* launcher_theme_by_name(const char* system) {
    for (const auto& entry : THEMES) {
        if (system && strncasecmp(system, entry.begins_with, strlen(entry.begins_with)) == 0) {
            return &entry.theme;
        }
    }
    return &DEFAULT_THEME;
}

uint32_t theme_argb(const ThemeColor& color, int opacity) {
    const auto byte = [](float share) { return uint32_t(share * 255 + 0.5f); };
    const uint32_t alpha = byte(color.a * float(opacity) / 255);
    return alpha << 24 | byte(color.r) << 16 | byte(color.g) << 8 | byte(color.b);
}
