// What film_data.py makes: a picture as the movie decoder's input, and the colours that must be
// found in it, macroblock by macroblock.
#pragma once

#include <stdint.h>

enum { WIDTH = 64, HEIGHT = 48 };

extern const uint16_t scale_table[64];
extern const uint8_t quantisation[128];
extern const uint16_t stream[];
extern const uint32_t stream_words;
extern const uint8_t expected[WIDTH * HEIGHT * 3];  // red, green, blue
