// The game's window: size, full screen, icon. Emulation thread only.
#pragma once

#include <stdint.h>

struct SDL_Window;

enum { WINDOWED = 0, FULLSCREEN_DESKTOP = 1, FULLSCREEN_EXCLUSIVE = 2 };

// What an OpenGL window needs; before it is created.
void configure_core_gl_context_attributes(void);

// Fits a wanted width (0 or less: a good one) to the screen and sets the height for the aspect.
void clamp_window_aspect(int* width, int* height, int aspect_width, int aspect_height);

// The launcher leaves its window to the game, so that nothing vanishes between the two.
void psx_window_leave_to_game(SDL_Window* window);

// That window, with a new size around the same middle. Null when there is none or when it is not
// what the flags name: made for other graphics, or to be seen. It then closes.
SDL_Window* psx_window_of_launcher(const char* title, int width, int height, uint64_t flags);

// The game's window is there, in its first size: keeps it on the screen with its frame.
void psx_window_opened(SDL_Window* window);

// The settings know the size that the window was opened with, and what was written there since.
void psx_window_size_is_known(SDL_Window* window);
bool psx_window_has_known_size(SDL_Window* window);

int psx_window_fullscreen_set(SDL_Window* window, int mode);  // 0, or -1 when it stays as it is
int psx_window_fullscreen_mode(void);

// For whoever gives the window to a renderer of SDL's, which may take another one from the system.
void psx_window_made_anew(SDL_Window* window);

// The desktop has its own keys and buttons for the full screen: from now on the mode is what they
// made it. Once a frame.
void psx_window_follow_desktop(SDL_Window* window);

// False while the window is minimised, on another workspace or wholly covered: nothing needs to be
// drawn. A window that was opened hidden counts as seen, for those who take its pictures.
bool psx_window_is_seen(SDL_Window* window);

bool psx_debug_window_size(int width, int height);  // 64 to 16384 each; false when refused

// Of the icon file, found from the program's path; "" when there is none. Valid for the whole run.
const char* psx_window_icon_path(const char* program);
void psx_apply_window_icon(SDL_Window* window, const char* program);
void psx_set_window_icon(SDL_Window* window, const char* path);  // "": it stays as it is
