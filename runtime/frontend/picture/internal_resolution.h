// Internal resolution: which whole scale factor a wish means on this display. Emulation thread
// only.
#pragma once

#include "settings/settings.h"

struct SDL_Window;

// Takes the session's resolution from the settings and what a mod asks for.
void session_internal_resolution(void);

// What is asked for now, by PSX_INTERNAL_RESOLUTION, a mod or the session.
int requested_internal_resolution(void);

int internal_reference_lines(void);  // what one step of the scale stands for

// Both take null for the primary display.
int match_display_px_h(SDL_Window* window);   // lines of the display, 0 when unknown
int display_supersample(SDL_Window* window);  // thousandths

// Sets the settings' internal scale from what is asked for, on a display with so many lines.
void apply_internal_resolution(int display_lines);

int psx_resolve_internal_scale_ss_cap(int code, int reference_lines, int display_lines,
                                      int max_scale, int supersample_milli, int max_lines);
