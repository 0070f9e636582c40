// The in-game settings menu comes from a provider, a record of callbacks that a plugin may
// register. The frontend attaches it to the game's window and hands it the host's record. The
// host's callbacks may be called from any thread: they read a snapshot and leave requests, which
// the next frame step carries out. Both layouts are fixed.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>

#include "frontend/picture/video_settings.h"
#include "launcher/launcher_api.h"

struct SDL_Window;

enum { MENU_EXIT_QUIT = 0, MENU_EXIT_LAUNCHER = 1, MENU_EXIT_RELAUNCH = 2 };

struct PsxMenuHost {
    uint32_t version;               // 1
    int (*set_paused)(int paused);  // 0 when refused
    int (*netplay_active)(void);
    void (*video_get)(PsxHostVideoSettings* settings);
    // As psx_video_apply_live; bit 31: held until the match ends.
    uint32_t (*video_apply)(const PsxHostVideoSettings* settings);
    // `option` is null to switch the feature itself. 1 when it takes effect while the game runs.
    int (*mod_set)(const char* mod, const char* feature, const char* option, const char* value);
    void (*reload_bindings)(void);
    void (*request_exit)(int kind);  // MENU_EXIT_...
    int (*disc_count)(void);         // 0, or 2 and more
    int (*disc_mounted)(void);       // from 1; 0: none
    const char* (*disc_path)(int disc);
    int (*disc_insert)(int disc);  // 0; -1: no such disc; 3: not during netplay
    void (*launcher_game_info)(BrannicLauncherCGameInfo* info);
    void (*launcher_settings_get)(BrannicLauncherCSettings* settings);
    uint32_t (*launcher_settings_apply)(const BrannicLauncherCSettings* settings);
    const char* assets_dir;
    int32_t default_selection;  // 1: nobody registered a provider, so this one was taken
};

struct PsxMenuProvider {
    uint32_t version;  // 1
    const char* name;
    void* user_data;  // the first argument of every callback
    int (*attach)(void* user, SDL_Window* window, void* gl_context, const PsxMenuHost* host);
    int (*event)(void* user, const void* sdl_event);  // 1 when taken
    int (*is_open)(void* user);
    void (*set_open)(void* user, int open);
    void (*draw)(void* user, int width, int height);  // into the current OpenGL framebuffer
    void (*detach)(void* user);
};

// Null takes the registration back. 0 for a record of another version.
int psx_menu_set_provider(const PsxMenuProvider* provider);
const PsxMenuProvider* psx_menu_provider(void);

// What a plugin that knows discs publishes for its provider. The host only keeps it.
void psx_menu_set_disc_ops(const void* ops);
const void* psx_menu_disc_ops(void);

// For the debug server: the members of one JSON object, without braces. Returns the length.
int psx_debug_menu_host_json(char* text, size_t size);

// Carries out what the menu has asked for: settings, discs, options, leaving. Once a frame, and in
// pauses.
void host_pause_service(void);

// Attaches a provider, once the OpenGL renderer is up, and parts from it before that ends.
void brannic_overlay_setup(const char* program, const std::string& game_title);
void brannic_overlay_end();
