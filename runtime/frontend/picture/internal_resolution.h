// Internal resolution: how it is written in settings, and which whole scale factor it means on this
// display. Emulation thread only.
//
// A code is a number of lines (2 to 8640), 1 for the console's own, -100 - N for N times the
// console's (N from 1 to 32), or one of the names below.
#pragma once

#include "support/c_linkage.h"

struct SDL_Window;

enum {
    RESOLUTION_NOT_GIVEN = 0,
    RESOLUTION_NATIVE = 1,
    RESOLUTION_TIMES_1 = -101,
    RESOLUTION_DISPLAY = -1,
    RESOLUTION_AUTO = -2  // as the display, lowered under load
};

struct ResolutionPreset {
    const char* name;   // in settings; case does not matter
    const char* label;  // for players
    int code;
};

enum { RESOLUTION_PRESETS = 41 };

PSX_C_BEGIN

extern const ResolutionPreset k_psx_ir_presets[RESOLUTION_PRESETS];

// Reads a preset's name or a number of lines.
bool psx_ir_parse(const char* text, int* code);
const char* psx_ir_label_for(int code);  // null for a code that is no preset

// Reads a factor such as "1.5" or "2x" as thousandths, 1000 to 4000. 0 for anything else.
int psx_ss_parse_milli(const char* text);

// Takes the session's resolution from the settings and what a mod asks for.
void session_internal_resolution(void);

// What is asked for now, by PSX_INTERNAL_RESOLUTION, a mod or the session, and what game.toml says.
int requested_internal_resolution(void);
int configured_internal_resolution(void);

int internal_reference_lines(void);  // what one step of the scale stands for

// Both take null for the primary display.
int match_display_px_h(SDL_Window* window);   // lines of the display, 0 when unknown
int display_supersample(SDL_Window* window);  // thousandths

// Sets the settings' internal scale from what is asked for, on a display with so many lines.
void apply_internal_resolution(int display_lines);

int psx_resolve_internal_scale_ss_cap(int code, int reference_lines, int display_lines,
                                      int max_scale, int supersample_milli, int max_lines);

PSX_C_END
