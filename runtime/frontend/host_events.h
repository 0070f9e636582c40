// The window's events and the hotkeys, drained once a frame. Emulation thread only.
#pragma once

#include "support/c_linkage.h"

union SDL_Event;

PSX_C_BEGIN

// For a moment after every pause: the game must not see the keys that ended it.
bool savestate_input_guard_active(void);

PSX_C_END

void arm_input_guard();

void drain_host_events();

// What concerns the program in every state, also while the game is paused: the window is closed, a
// gamepad comes or goes. True when the event was one of these. Closing does not return.
bool handle_common_event(const SDL_Event& event);

// Opens again what has lost its gamepad without an event.
void recover_lost_gamepads();

// Tells the mouse policy whether live input reaches the game now.
void begin_local_mouse();
