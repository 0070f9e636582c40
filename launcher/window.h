// The launcher's window: sized for the display that it lands on, with an OpenGL 3.3 context. Three
// measures meet here. Screens count in logical units; SDL counts in window units, which are points
// or pixels depending on the system; OpenGL counts in pixels. Main thread.
#pragma once

#include <SDL3/SDL.h>

struct LauncherPlatformWindow {
    SDL_Window* window = nullptr;  // null: closed
    SDL_GLContext gl_context = nullptr;
    int logical_width = 0, logical_height = 0;
    int pixel_width = 0, pixel_height = 0;
    float ui_scale = 1;           // pixels in a logical unit; fonts are drawn at this density
    float units_per_logical = 1;  // window units in one
    bool close_requested = false;
};

// The size is in logical units. False after a message on standard error; nothing stays open then.
bool launcher_platform_open(LauncherPlatformWindow& window, const char* title, int width,
                            int height);
void launcher_platform_refresh_metrics(LauncherPlatformWindow& window);  // once a frame
void launcher_platform_set_icon(LauncherPlatformWindow& window, const char* image);
void launcher_platform_present(LauncherPlatformWindow& window);
void launcher_platform_close(LauncherPlatformWindow& window);

// Closes what is the launcher's and leaves the window itself to the game.
void launcher_platform_hand_over(LauncherPlatformWindow& window);

// Whether closing the window, or failing to open it, ends SDL too. At first it does.
void launcher_platform_set_quit_sdl(bool quit);
