// Input of the host made by the debug server: it goes the same way as that of a player. Results are
// 1, or 0 for an unknown name or a refused event. Main thread.
#pragma once

#include <cstddef>
#include <cstdint>

#include "support/c_linkage.h"

PSX_C_BEGIN

int psx_debug_push_host_key(const char* name, int down);     // SDL's name of the key
int psx_debug_push_host_button(const char* name, int down);  // of a button of player 1's gamepad

// Plugs in a gamepad that only the server has, with these of SDL's buttons held, or unplugs it.
int psx_debug_plug_host_gamepad(int plugged, uint32_t held);

// Moves the pointer there, in the window's coordinates, and turns the wheel, or clicks with 0.
int psx_debug_push_host_mouse(int wheel, float x, float y);

// Answers that this program has none of the switches that the key would turn.
int psx_debug_toggle_key(char key, char* text, size_t size);

PSX_C_END
