// Brings the OpenGL renderer up on the game's window and takes it down. Emulation thread only.
#pragma once

#include "support/c_linkage.h"

struct SDL_Window;

PSX_C_BEGIN

// 0 when there is no usable context; the caller then goes on with the software renderer.
int gl_renderer_init_context(SDL_Window* window);
void gl_renderer_shutdown(void);

int gl_renderer_set_swap_interval(int interval);  // 0, 1, or -1 for adaptive

PSX_C_END
