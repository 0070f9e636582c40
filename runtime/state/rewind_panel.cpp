#include "state/rewind_panel.h"

#include <algorithm>
#include <cstdio>

#include "input/host_keymap.h"
#include "state/save_slots.h"
#include "support/canvas.h"

namespace {

constexpr uint32_t BACKGROUND = 0xE0101218, ACCENT = 0xFFFFD24D, BRIGHT = 0xFFE2E5EB;
constexpr int LABELS = 159, SIGNS = 163;

void text(const Canvas& canvas, int x, int y, uint32_t color, std::string_view line) {
    draw_text(canvas, FONT_8X8, x, y, 1, color, ascii_upper(line));
}

void draw_heading(const Canvas& canvas, const RewindPanel& panel) {
    text(canvas, 12, 8, ACCENT, "REWIND");
    if (panel.moments == 0) {
        text(canvas, 120, 8, 0xFF888888, "NO SNAPSHOTS YET");
        return;
    }
    char position[64];
    std::snprintf(position, sizeof position, "%zu / %zu   F%u", panel.selected + 1, panel.moments,
                  panel.tick);
    text(canvas, 120, 8, 0xFFE8E8E8, position);
}

void draw_buttons(const Canvas& canvas) {
    draw_dpad_sign(canvas, 12, SIGNS);
    text(canvas, 36, LABELS, BRIGHT, "SEEK");
    draw_cross_sign(canvas, 116, SIGNS);
    text(canvas, 140, LABELS, BRIGHT, "LOAD");
    draw_circle_sign(canvas, 216, SIGNS);
    text(canvas, 240, LABELS, BRIGHT, "CLOSE");
    char key[32] = "";
    host_keymap_label(HOTKEY_REWIND, key, sizeof key);
    text(canvas, 512, LABELS, 0xFFAAAAAA, std::string(*key ? key : "F8") + " MENU");
}

// The chosen moment is larger than its neighbours, the older ones stand to its left.
void draw_moment(const Canvas& canvas, const RewindPanel& panel, size_t moment) {
    const bool selected = moment == panel.selected;
    const int x =
        (int(moment) - int(panel.selected)) * 106 + (moment <= panel.selected ? 260 : 284);
    const int y = selected ? 20 : 28;
    const int width = selected ? 120 : 96, height = selected ? 90 : 72;
    if (x + width <= 0 || x >= canvas.width) {
        return;
    }
    draw_picture(canvas, x, y, width, height,
                 {panel.thumbnail(moment), SAVE_THUMB_WIDTH, SAVE_THUMB_HEIGHT, SAVE_THUMB_WIDTH});
    outline_rect(canvas, x, y, width, height, selected ? 3 : 1, selected ? ACCENT : 0xFF3A3A3A);
}

}  // namespace

void draw_rewind_panel(const RewindPanel& panel, uint32_t* pixels) {
    const Canvas canvas = {pixels, REWIND_PANEL_WIDTH, REWIND_PANEL_HEIGHT, REWIND_PANEL_WIDTH};
    std::fill_n(pixels, REWIND_PANEL_WIDTH * REWIND_PANEL_HEIGHT, BACKGROUND);
    draw_heading(canvas, panel);
    draw_buttons(canvas);
    for (size_t moment = 0; moment < panel.moments; moment++) {
        draw_moment(canvas, panel, moment);
    }
}
