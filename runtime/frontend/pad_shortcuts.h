// Gamepad buttons that are for the program and not for the game: the save-state menu, rewind,
// fast-forward and the game menu. Emulation thread only.
#pragma once

#include <cstdint>

#include "frontend/hooks.h"

void hold_back_shortcut_buttons();  // once a frame, before everything that reads pads
void follow_pad_shortcuts();        // opens and switches what was asked for
bool fast_forward_is_held();        // key or buttons
void forget_held_menu_chord();      // the menu was closed, maybe by the chord that opens it

uint32_t held_gamepad_buttons();  // of player 1: SDL's, as bits
