// A short history of machine states, one every few frames, and the panel in which the player picks
// one to go on from. Off unless the settings, PSX_REWIND or a plugin turn it on. Emulation thread
// only.
#pragma once

#include <cstdint>

#include "guest/cpu_state.h"
#include "state/hooks.h"

// ---- Session: the settings first, then configure ----

void psx_rewind_set_enabled(bool on);
void psx_rewind_set_depth(int snapshots);  // the nearest of 50, 100, 150, 200
void psx_rewind_set_interval(int frames);  // the nearest of 1, 4, 8, 12, 15
void psx_rewind_set_title_blocked(bool blocked);

// Both words as in savestate_configure. False when rewind is off.
bool psx_rewind_configure(uint32_t bios_word, uint32_t game_entry);
void psx_rewind_shutdown(void);

// Returns how many snapshots were thrown away.
int psx_rewind_discard_history(void);

// ---- Queries ----

bool psx_rewind_is_open(void);
bool psx_rewind_needs_present(void);  // the panel is open or moving
uint32_t psx_rewind_snap_count(void);

// ---- Once per guest frame ----

void psx_rewind_note_frame(void);
void psx_rewind_present_tick(uint64_t now_ms);  // moves the panel

// ---- The panel ----

// Opens or closes it. False when refused; the player has then been told why.
bool psx_rewind_toggle(void);

// What the player holds down now; new presses and repeats are found here.
void psx_rewind_nav_held(bool older, bool newer, bool accept, bool cancel, uint64_t now_ms);

float psx_rewind_slide(void);  // 0: hidden, 1: fully shown

// The panel's picture, 0xAARRGGBB, which rewind keeps. False, and no picture, while it is hidden.
bool psx_rewind_overlay_image(const uint32_t** pixels, int* width, int* height);
