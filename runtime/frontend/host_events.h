// The window's events, the hotkeys, and the host's turn. Emulation thread only.
#pragma once

#include "frontend/hooks.h"

union SDL_Event;

void arm_input_guard();

// Everything that the host owes the player, whether the game runs or stands still: one list, called
// in every turn. Events that no menu, mod or window takes go to `handle`, which may be null. True
// when there were any.
bool serve_host(void (*handle)(const SDL_Event& event));

// Only events, keys and gamepads, of all that: for a later look in the same frame.
bool look_at_host(void (*handle)(const SDL_Event& event));

void handle_hotkeys(const SDL_Event& event);  // while the game runs

// What concerns the program in every state, also while the game is paused: the window is closed, a
// gamepad comes or goes. True when the event was one of these. Closing does not return.
bool handle_common_event(const SDL_Event& event);

// Opens again what has lost its gamepad without an event.
void recover_lost_gamepads();

// Tells the mouse policy whether live input reaches the game now.
void begin_local_mouse();
