// Handhelds and living-room sessions have no desktop: the program then starts in full screen and
// without its launcher. Main thread.
#pragma once

// The environment variables that tell, null when unset, and the player's own word.
struct GameModeEnvironment {
    const char* game_mode;          // PSX_GAME_MODE
    const char* desktop;            // XDG_CURRENT_DESKTOP
    const char* gamescope_display;  // GAMESCOPE_WAYLAND_DISPLAY
    const char* steam_gamepad_ui;   // SteamGamepadUI
    int choice;                     // from the command line: 0, 1, or -1 for none
};

// `reason` receives what decided.
bool psx_game_mode_detect(const GameModeEnvironment& environment, const char** reason);
