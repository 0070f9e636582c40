// Tells the GTE and the widescreen engine which shape the picture has. The BIOS and the start of a
// game are always shown at 4:3. Emulation thread only.
#pragma once

#include <cstdint>

// Hands over the settings' aspect and field of view, where they changed.
void refresh_widescreen_projection(void);

// How widescreen is made: 1 by wider surfaces, 0 by squashing the projection.
void psx_ws_set_native_wide(int on);
int psx_ws_get_native_wide(void);

void force_widescreen_projection();  // with the next refresh, changed or not

void follow_widescreen_projection();  // once a frame
bool widescreen_waits_for_game();

// The game draws more of the world into the console's width, and the picture is to be stretched.
bool widescreen_squeezes();  // 4:3 until the game has started

// ---- The display's aspect, where it follows the shape of the window ----

// From the debug server: as the calls for mods, but at once. False when the aspect is refused.
bool psx_debug_display_aspect(uint32_t width, uint32_t height, int adaptive);

void fit_aspect_to_window();  // once a frame; does nothing unless a mod asked for it

// Hands the settings' aspect to the renderers.
void apply_display_aspect();
