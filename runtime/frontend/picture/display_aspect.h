// The display's aspect where it follows the shape of the window. Emulation thread only.
#pragma once

#include <cstdint>

// From the debug server: as the calls for mods, but at once. False when the aspect is refused.
bool psx_debug_display_aspect(uint32_t width, uint32_t height, int adaptive);

void fit_aspect_to_window();  // once a frame; does nothing unless a mod asked for it

// Hands the settings' aspect to the renderers.
void apply_display_aspect();
