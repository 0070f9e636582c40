// Draws rectangles and text into a picture in memory: messages, menus and panels that the program
// composes itself. Whatever lies outside the picture is cut off. Colours are 0xAARRGGBB. Any
// thread, one picture each.
#pragma once

#include <climits>
#include <cstdint>
#include <string>
#include <string_view>

#include "support/bitmap_fonts.h"

struct Canvas {
    uint32_t* pixels;
    int width, height;
    int stride;  // pixels from one row to the next
};

// A colour that is not opaque is mixed with what is there.
void fill_rect(const Canvas& canvas, int x, int y, int width, int height, uint32_t color);
void outline_rect(const Canvas& canvas, int x, int y, int width, int height, int thickness,
                  uint32_t color);

// Another picture, stretched over the rectangle without smoothing. Its alpha counts for nothing.
void draw_picture(const Canvas& canvas, int x, int y, int width, int height, const Canvas& picture);

// `scale` pixels for each one of the font. Nothing is drawn beyond the column `limit`, and no
// character in part. Text is ASCII; other bytes are left out.
void draw_text(const Canvas& canvas, const BitmapFont& font, int x, int y, int scale,
               uint32_t color, std::string_view text, int limit = INT_MAX);
int text_width(const BitmapFont& font, int scale, std::string_view text);

// UTF-8 as the fonts can show it: dashes as "-", any other character that they lack as "?".
std::string drawable_text(std::string_view utf8);

// With line feeds in place of the blanks at which lines would grow longer; a long word stays whole.
std::string wrapped_text(std::string text, size_t longest_line);

// The signs on the buttons of the console's pad, to say in menus what each of them does. They are
// 19 pixels wide and stand around the row `center`.
void draw_dpad_sign(const Canvas& canvas, int x, int center);
void draw_cross_sign(const Canvas& canvas, int x, int center);
void draw_square_sign(const Canvas& canvas, int x, int center);
void draw_circle_sign(const Canvas& canvas, int x, int center);
