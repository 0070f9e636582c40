// Two small fonts for text that the program draws itself: 8x8 for messages, the save state menu and
// the rewind panel, and 5x7 (capitals only) for the menu that changes discs. Any thread.
#pragma once

#include <cstdint>

#include "support/ascii.h"

struct BitmapFont {
    int width, height;    // of a glyph
    int advance;          // to the next character
    char first, last;     // characters with a glyph; others are shown as "?"
    const uint8_t* rows;  // `height` of them for each glyph

    // Returns one row of a character. Bit 0 is the leftmost pixel. A font without lower-case
    // letters shows them as capitals.
    uint8_t row(char character, int row) const {
        const char known = character > last ? ascii_upper(character) : character;
        const char shown = known < first || known > last ? '?' : known;
        return rows[(shown - first) * height + row];
    }
};

extern const BitmapFont FONT_8X8, FONT_5X7;
