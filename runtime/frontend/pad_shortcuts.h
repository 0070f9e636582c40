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

// ---- Fast-forward by the player's hand: held down, or locked until it is switched off ----

// How much faster than the console; below 0: as fast as the host can.
double manual_fast_forward_multiplier(void);

void toggle_fast_forward_lock();  // and tells the player

// `held`: the player holds key or buttons for it now. Says whether this frame is fast, and tells
// the player when that begins.
bool follow_fast_forward(bool held);
