// The picture of the menu: a title, three of the twelve slots around the chosen one, and what the
// buttons do. It is drawn when it is asked for after a change.
#include <algorithm>
#include <array>
#include <cstdio>
#include <ctime>
#include <string>

#include "frontend/menus/savestate_menu.h"
#include "input/host_keymap.h"
#include "state/save_slots.h"
#include "support/canvas.h"

namespace {

constexpr int WIDTH = 640, HEIGHT = 480;
constexpr int VISIBLE_SLOTS = 3;
constexpr int FOOTER_TOP = 410, LABELS = 428, SIGNS = 433;

constexpr uint32_t BACKGROUND = 0xFF0F1118, BAND = 0xFF171B25, ACCENT = 0xFFFFD24D;
constexpr uint32_t BRIGHT = 0xFFE2E5EB, WHITE = 0xFFFFFFFF, SOFT = 0xFFB8BDC8, DIM = 0xFF707887;

struct Picture {
    bool open = false;
    int slot = 0;
    std::string unavailable;
    bool valid = false;
    std::array<uint32_t, WIDTH * HEIGHT> pixels;
} picture;

void text(const Canvas& canvas, int x, int y, uint32_t color, int scale, std::string_view line) {
    draw_text(canvas, FONT_8X8, x, y, scale, color, ascii_upper(line));
}

std::string numbers(const char* format, int a, int b = 0) {
    char line[32];
    std::snprintf(line, sizeof line, format, a, b);
    return line;
}

// ---- Slots ----

void draw_thumbnail(const Canvas& canvas, int slot, int x, int y) {
    constexpr int SHOWN_WIDTH = 136, SHOWN_HEIGHT = 102;
    static std::array<uint32_t, SAVE_THUMB_WIDTH * SAVE_THUMB_HEIGHT> thumb;
    if (!savestate_read_thumb(slot, thumb.data(), SAVE_THUMB_WIDTH, SAVE_THUMB_HEIGHT)) {
        fill_rect(canvas, x, y, SHOWN_WIDTH, SHOWN_HEIGHT, 0xFF242A35);
        outline_rect(canvas, x, y, SHOWN_WIDTH, SHOWN_HEIGHT, 1, 0xFF3A4352);
        text(canvas, x + (SHOWN_WIDTH - text_width(FONT_8X8, 1, "NEW")) / 2, y + 43, DIM, 1, "NEW");
        return;
    }
    draw_picture(canvas, x, y, SHOWN_WIDTH, SHOWN_HEIGHT,
                 {thumb.data(), SAVE_THUMB_WIDTH, SAVE_THUMB_HEIGHT, SAVE_THUMB_WIDTH});
}

std::string time_of_slot(int slot) {
    time_t seconds = 0;
    tm local;
    char line[32];
    if (!savestate_slot_mtime(slot, &seconds) || !localtime_r(&seconds, &local) ||
        !std::strftime(line, sizeof line, "%Y-%m-%d %H:%M", &local)) {
        return "NEW SLOT";
    }
    return line;
}

void draw_slot(const Canvas& canvas, int slot, int y) {
    const bool chosen = slot == picture.slot;
    fill_rect(canvas, 28, y, 584, 108, chosen ? 0xFF2B2830 : 0xFF191D27);
    outline_rect(canvas, 28, y, 584, 108, 1, chosen ? ACCENT : 0xFF303746);
    text(canvas, 46, y + 18, chosen ? ACCENT : BRIGHT, 1, numbers("SLOT %02d", slot + 1));
    draw_thumbnail(canvas, slot, 146, y + 3);
    text(canvas, 306, y + 42, chosen ? WHITE : 0xFFB2B8C2, 1, time_of_slot(slot));
    if (chosen) {
        text(canvas, 524, y + 82, ACCENT, 1, "SELECT");
    }
}

// ---- What the buttons do ----

void draw_footer(const Canvas& canvas) {
    const bool usable = picture.unavailable.empty();
    fill_rect(canvas, 0, FOOTER_TOP, WIDTH, HEIGHT - FOOTER_TOP, BAND);
    const struct {
        void (*sign)(const Canvas&, int, int);
        int x;
        const char* label;
        bool usable;
    } buttons[] = {{draw_dpad_sign, 32, "SLOT", true},
                   {draw_cross_sign, 132, "LOAD", usable},
                   {draw_square_sign, 230, "SAVE", usable},
                   {draw_circle_sign, 328, "BACK", true}};
    for (const auto& button : buttons) {
        button.sign(canvas, button.x, SIGNS);
        text(canvas, button.x + 24, LABELS, button.usable ? BRIGHT : DIM, 1, button.label);
    }
    text(canvas, 32, 454, usable ? SOFT : ACCENT, 1,
         usable ? "KEYS: ARROWS SLOT  ENTER/L LOAD  SHIFT+ENTER/S SAVE  ESC BACK"
                : picture.unavailable);
}

void draw() {
    const Canvas canvas = {picture.pixels.data(), WIDTH, HEIGHT, WIDTH};
    fill_rect(canvas, 0, 0, WIDTH, HEIGHT, BACKGROUND);
    fill_rect(canvas, 0, 0, WIDTH, 46, BAND);
    text(canvas, 24, 14, ACCENT, 2, "SAVE STATES");
    char key[32] = "";
    host_keymap_label(HOTKEY_SAVESTATE_MENU, key, sizeof key);
    text(canvas, 432, 18, SOFT, 1, std::string(*key ? key : "F7") + " MENU");

    const int first = std::clamp(picture.slot - 1, 0, SAVE_SLOTS - VISIBLE_SLOTS);
    text(canvas, 24, 34, 0xFF7F8796, 1,
         numbers("%02d-%02d / 12", first + 1, first + VISIBLE_SLOTS));
    for (int row = 0; row < VISIBLE_SLOTS; ++row) {
        draw_slot(canvas, first + row, 58 + 114 * row);
    }
    draw_footer(canvas);
}

}  // namespace

void psx_savestate_menu_set_state(int open, int slot) {
    slot = std::clamp(slot, 0, SAVE_SLOTS - 1);
    picture.valid = picture.valid && picture.open == (open != 0) && picture.slot == slot;
    picture.open = open != 0;
    picture.slot = slot;
}

void psx_savestate_menu_get_state(int* open, int* slot, int* unavailable) {
    *open = picture.open;
    *slot = picture.slot;
    *unavailable = !picture.unavailable.empty();
}

int psx_savestate_menu_set_unavailable(const char* text) {
    const std::string reason = text ? text : "";
    if (reason == picture.unavailable) {
        return 0;
    }
    picture.unavailable = reason;
    picture.valid = false;
    return 1;
}

void psx_savestate_menu_note_slots_changed() {
    picture.valid = false;
}

int psx_savestate_menu_needs_present() {
    return picture.open;
}

bool psx_savestate_menu_overlay_image(const uint32_t** pixels, int* width, int* height) {
    if (picture.open && !picture.valid) {
        draw();
        picture.valid = true;
    }
    *pixels = picture.open ? picture.pixels.data() : nullptr;
    *width = picture.open ? WIDTH : 0;
    *height = picture.open ? HEIGHT : 0;
    return picture.open;
}
