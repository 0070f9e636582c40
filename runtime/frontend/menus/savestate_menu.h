// The menu of the twelve save slots: the player picks one and saves or loads it while the game
// stands still. Its picture lies over the game's. Emulation thread only.
#pragma once

#include <cstdint>

// ---- The picture ----

// Slots count from 0 to 11.
void psx_savestate_menu_set_state(int open, int slot);
void psx_savestate_menu_get_state(int* open, int* slot, int* unavailable);

// Why nothing can be saved or loaded now; "" when it can. 0 when that is nothing new.
int psx_savestate_menu_set_unavailable(const char* text);

void psx_savestate_menu_note_slots_changed(void);
int psx_savestate_menu_needs_present(void);  // it is open

// 640 x 480 pixels, 0xAARRGGBB, valid until the next call. False, and no picture, while it is
// closed.
bool psx_savestate_menu_overlay_image(const uint32_t** pixels, int* width, int* height);

// ---- The menu ----

void savestate_menu_toggle(uint32_t key);  // the key that did it; 0: none
bool savestate_menu_is_open();
void savestate_menu_run();  // returns when it is closed
