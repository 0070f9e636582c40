// Lets a mod steer player 1's right stick with the mouse. Without such a mod everything here is a
// no-op. Emulation thread only.
#pragma once

#include <cstdint>

#include "input/local_mouse.h"
#include "support/c_linkage.h"

struct SDL_Window;
union SDL_Event;

PSX_C_BEGIN

// ---- For mods ----

// One for a session. 0 after a line on standard output when it is refused.
int psx_mod_set_local_mouse_policy(const PSXModMousePolicy* policy);

// Both are 0 or 1, and let the mouse go. 0 when refused.
int psx_mod_set_local_mouse_persistent_capture(int on);          // also while no button is held
int psx_mod_set_local_mouse_capture_across_transitions(int on);  // ... nor the mouse wanted

// ---- For the frontend and the pads ----

int psx_local_mouse_installed(void);
void psx_local_mouse_clear(void);  // at the start and the end of a session
void psx_local_mouse_reset(void);  // lets the mouse go

// Once a frame before the pads are sampled; `live` as pad_ext_live says.
void psx_local_mouse_begin(SDL_Window* window, bool live);
bool psx_local_mouse_event(const SDL_Event* event);  // true when nobody else should see it

// Player 1's pad as it was sampled; the mod may move its right stick.
void psx_local_mouse_pad(bool analog, uint16_t buttons, uint8_t right_stick[2]);

PSX_C_END
