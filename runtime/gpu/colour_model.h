// What a console colour looks like on a television of the chosen kind, shown on today's display: a
// table from 15-bit colours to three bytes. Pure; any thread.
#pragma once

#include <stdint.h>

enum { SCREEN_RAW = 0, SCREEN_CRT, SCREEN_COMPOSITE, SCREEN_TRINITRON };

typedef struct ColorLutParams {
    int32_t kind;     // SCREEN_...
    double strength;  // darkens crt and composite, up to 1; negative: the kind's own
    int32_t gamut;    // 1: for a display with P3 primaries; others: sRGB
} ColorLutParams;

typedef struct ColorLut ColorLut;

// "raw", "crt", "composite" or "trinitron". 0 for any other name, and `kind` stays.
int screen_kind_from_name(const char* name, int* kind);

// Null when memory runs out. Without parameters the table is that of SCREEN_RAW.
ColorLut* color_lut_create(const ColorLutParams* params);
void color_lut_destroy(ColorLut* table);
int color_lut_is_passthrough(const ColorLut* table);  // SCREEN_RAW: each channel merely widened
void color_lut_map555(const ColorLut* table, uint16_t color, uint8_t* r, uint8_t* g, uint8_t* b);
