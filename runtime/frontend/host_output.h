// The window, what draws into it, and how fine the pictures are that it gets. Start-up fills the
// record before the first frame; from then on the frontend keeps it. Emulation thread only.
#pragma once

#include <cstdint>
#include <string>

struct SDL_Renderer;
struct SDL_Texture;
struct SDL_Window;

struct HostOutput {
    SDL_Window* window = nullptr;          // null when headless
    SDL_Renderer* sdl_renderer = nullptr;  // only where SDL shows the pictures (gpu/renderer.h)
    SDL_Texture* sdl_texture = nullptr;
    bool headless = false;
    int renderer = 0;                 // RENDERER_...: the one that this session wants
    bool netplay_simulation = false;  // the guest's picture stays at 1x on every peer
    bool dual_raster = false;         // and OpenGL shows a finer one beside it

    // Codes of resolutions: settings/settings.h.
    int internal_resolution = 0;
    int internal_scale = 1;        // 1 to 32: what the resolution means on this display
    bool scale_may_change = true;  // it may follow window and settings
};

// What the frontend must know of the session besides its settings.
struct SessionFacts {
    int players = 1;
    bool native_wide = false;   // wide pictures are drawn, not stretched
    std::string settings_path;  // settings.toml; "" when changes are not kept
    std::string game_config_path;
};

inline HostOutput g_host_output;
inline SessionFacts g_session_facts;

// The factor by which pictures are finer than the console's on their way through SDL's renderer.
inline int software_output_scale() {
    const HostOutput& output = g_host_output;
    return output.netplay_simulation || output.dual_raster ? 1 : output.internal_scale;
}
