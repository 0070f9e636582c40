// How the internal resolution is written in settings and named in menus. No state; any thread.
//
// A code is a number of lines (2 to 8640), 1 for the console's own, -100 - N for N times the
// console's (N from 1 to 32), or one of the names below.
#pragma once

enum {
    RESOLUTION_NOT_GIVEN = 0,
    RESOLUTION_NATIVE = 1,
    RESOLUTION_TIMES_1 = -101,
    RESOLUTION_MOST_TIMES = 32,
    RESOLUTION_DISPLAY = -1,
    RESOLUTION_AUTO = -2  // as the display, lowered under load
};

struct ResolutionPreset {
    const char* name;   // in settings; case does not matter
    const char* label;  // for players
    int code;
};

enum { RESOLUTION_PRESETS = 41 };

extern const ResolutionPreset k_psx_ir_presets[RESOLUTION_PRESETS];

// Reads a preset's name or a number of lines.
bool psx_ir_parse(const char* text, int* code);
const char* psx_ir_label_for(int code);  // null for a code that is no preset

// Reads a factor such as "1.5" or "2x" as thousandths, 1000 to 4000. 0 for anything else.
int psx_ss_parse_milli(const char* text);
