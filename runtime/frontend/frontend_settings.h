// What start-up decides for the frontend, from the game's configuration, the player's settings and
// the command line, and the window that it made. Start-up fills both records before the first frame
// and puts back what a mod changed when a session begins; from then on the frontend keeps them.
// Emulation thread only.
#pragma once

#include <cstdint>
#include <string>

struct SDL_Renderer;
struct SDL_Texture;
struct SDL_Window;

// The window and what draws into it.
struct HostOutput {
    SDL_Window* window = nullptr;          // null when headless
    SDL_Renderer* sdl_renderer = nullptr;  // only where SDL shows the pictures (gpu/presenter.h)
    SDL_Texture* sdl_texture = nullptr;
    bool headless = false;
    bool software_only = false;       // the wanted renderer could not be had
    bool netplay_simulation = false;  // the guest's picture stays at 1x on every peer
    bool dual_raster = false;         // and OpenGL shows a finer one beside it
    bool scale_may_change = true;     // the internal scale may follow window and settings
};

struct FrontendSettings {
    // Picture. Codes of internal resolution: frontend/picture/internal_resolution.h.
    int renderer = 0;         // RENDERER_...
    int fullscreen_mode = 0;  // what the hotkey enters; frontend/window.h
    int internal_scale = 1;   // 1 to 32
    int internal_resolution = 0;
    int reference_lines = 240;
    int match_display_max_lines = 0;       // 0: no cap
    int supersample_disable_at_lines = 0;  // 0: never
    int supersample_milli = 1000;          // 1000 to 4000
    bool dynamic_resolution = false;
    int dynamic_resolution_min = 720;
    int aspect_width = 4, aspect_height = 3;
    bool adaptive_aspect = false;                            // the aspect follows the window ...
    int widest_aspect_width = 16, widest_aspect_height = 9;  // ... up to this; 0: no limit
    bool antialiasing = true;                                // smooth scaling into the window
    int texture_filter = 0;
    int fmv_filter = 0;
    int screen_kind = 0;  // 0 raw, 1 CRT, 2 composite, 3 Trinitron
    bool scanlines = false;
    float scanline_strength = 0.5f;
    std::string bezel_artwork;  // "": none
    int depth24_trailing_margin = 8;

    // Widescreen.
    bool native_wide = false;
    uint32_t sprite_anchor_address = 0;
    bool hud_sprite_squash = false;
    double projection_scale = 1.0;  // field of view

    // Threads that present, and frames made in between.
    bool render_thread = false;
    int render_thread_frames = 2;  // in flight
    bool present_thread = false;
    int present_thread_slots = 3;
    bool frame_generation = false;
    int frame_generation_method = 0;  // 0 redraw, 1 reprojection
    bool frame_interpolation = false;
    int frame_interpolation_fps = 0;  // 0: the display's rate
    int frame_interpolation_blend = 0;
    int frame_interpolation_source = 0;

    // Pace and input.
    int vsync = 1;  // 0 off, 1 on, -1 adaptive, 2 variable refresh
    bool low_latency_input = true;
    double fast_forward_speed = 4.0;  // 1 to 5
    bool fast_forward_toggles = false;
    int players = 1;
    bool wheel_force_inverted = false;

    // Gamepad buttons, as 1000 + a mask of SDL's button bits; 0: none.
    int rewind_buttons = 1272;
    int savestate_menu_buttons = 2040;
    int fast_forward_buttons = 1528;
    int fast_forward_toggle_buttons = 0;

    // Disc loads without pacing.
    int load_acceleration = 0;  // 0: as fast as the host can
    int load_release_frames = 6;

    // Films.
    bool auto_skip_fmv = false;
    uint32_t fmv_skip_total_table = 0;  // guest addresses
    uint32_t fmv_skip_movie_id = 0;
    uint32_t fmv_skip_end_total = 0;
    bool fmv_skip_no_xa = false;
    int fmv_skip_no_xa_hold = 4;  // frames

    // What plugins may ask for besides the picture.
    bool enhanced_audio = false;
    bool rewind = false;
    int rewind_depth = 50;     // snapshots
    int rewind_interval = 15;  // frames

    std::string settings_path;  // settings.toml; "" when changes are not kept
    std::string game_config_path;
};

extern HostOutput g_host_output;
extern FrontendSettings g_frontend_settings;

// The factor by which pictures are finer than the console's on their way through SDL's renderer.
inline int software_output_scale() {
    const HostOutput& output = g_host_output;
    const bool as_the_console =
        output.netplay_simulation || output.dual_raster || output.software_only;
    return as_the_console ? 1 : g_frontend_settings.internal_scale;
}
