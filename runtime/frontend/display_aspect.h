// The display's aspect where it follows the shape of the window. Emulation thread only.
#pragma once

void fit_aspect_to_window();  // once a frame; does nothing unless a mod asked for it

// Hands the settings' aspect to the renderers.
void apply_display_aspect();
