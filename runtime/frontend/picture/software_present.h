// Shows a picture made by the CPU: staged as 32-bit pixels, scaled into the window by SDL's own
// renderer, with the messages on top. Emulation thread only.
//
// SDL scales a logical picture into the window, with bars where the shapes differ. It is 480 lines
// high for each step of the internal resolution and as wide as the display's aspect.
#pragma once

#include <cstddef>
#include <cstdint>

#include "gpu/renderer.h"

struct SDL_Renderer;
struct SDL_Window;

// Flag 2 asks for vsync. Null when SDL refuses.
SDL_Renderer* psx_sdl_create_renderer(SDL_Window* window, int flags, unsigned reserved);

// Both only grow. False, or -1, after a message when there is no memory; the old one then stays.
bool ensure_sdl_pixel_buf_capacity(size_t pixels);
int ensure_sdl_present_texture(int width, int height);

// Makes whatever of this is missing. 0: SDL's renderer is ready; -1 after a message.
int ensure_sw_sdl_present(void);

// Presents, takes a screenshot that was asked for and counts the frame.
void software_present_with_telemetry(SDL_Renderer* renderer);

uint32_t* staging_buffer();  // valid until it grows

extern const Presenter SOFTWARE_PRESENTER;

bool open_sdl_renderer();  // on the game's window; false: SDL refuses

// In the middle of a session: the software renderer draws from here on. False after a message:
// there is no picture yet, and each frame tries again.
bool change_to_software_picture();

void forget_software_picture();  // so that it is not shown again

void set_software_display_aspect();  // again when aspect or output scale have changed
