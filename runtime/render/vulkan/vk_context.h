// Brings the Vulkan renderer up on the game's window and takes it down. Emulation thread only.
#pragma once

struct SDL_Window;

// False, after one line that says why: go on with the software renderer. Nothing of it is left
// then.
bool vk_renderer_init_context(SDL_Window* window);
void vk_renderer_shutdown(void);

void vk_renderer_set_present_mode(int mode);                 // 0 at once, others with the display
void vk_renderer_set_display_aspect(int width, int height);  // 4:3 when one is not positive

// After the driver has given the device up: begins anew with the VRAM that RAM holds. False: that
// failed, and the software renderer draws.
bool vk_renderer_revive();
