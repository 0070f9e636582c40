#include "app/game_mode.h"

#include <cstdio>
#include <cstdlib>
#include <cstring>

#include "app/stages.h"
#include "frontend/window.h"
#include "settings/folders.h"

bool psx_game_mode_detect(const GameModeEnvironment& environment, const char** reason) {
    const auto given = [](const char* text) { return text && *text; };
    if (environment.choice >= 0) {
        *reason = environment.choice ? "--game-mode" : "--no-game-mode";
        return environment.choice != 0;
    }
    if (given(environment.game_mode)) {
        *reason = "PSX_GAME_MODE";
        return std::strcmp(environment.game_mode, "0") != 0;
    }
    if ((environment.desktop && std::strstr(environment.desktop, "gamescope")) ||
        given(environment.gamescope_display)) {
        *reason = "gamescope session";
        return true;
    }
    if (environment.steam_gamepad_ui && std::strcmp(environment.steam_gamepad_ui, "1") == 0) {
        *reason = "Steam gamepad session";
        return true;
    }
    *reason = "desktop";
    return false;
}

std::optional<int> enter_game_mode(LaunchState& launch) {
    const GameModeEnvironment environment = {
        std::getenv("PSX_GAME_MODE"), std::getenv("XDG_CURRENT_DESKTOP"),
        std::getenv("GAMESCOPE_WAYLAND_DISPLAY"), std::getenv("SteamGamepadUI"),
        launch.options.game_mode};
    const char* reason = nullptr;
    if (!psx_game_mode_detect(environment, &reason) || g_host_mode.headless ||
        g_host_mode.hidden_window) {
        return std::nullopt;
    }
    const bool has_disc =
        !launch.options.disc.empty() || (!launch.disc.empty() && path_exists(launch.disc));
    const bool ask_for_disc = !has_disc && !launch.options.no_launcher;
    // Whoever asks for the launcher gets it: the game's menu leads back there, too.
    const bool show_launcher = ask_for_disc || launch.options.launcher;
    if (!show_launcher) {
        launch.options.no_launcher = true;
        g_settings_sources.command_line.video.fullscreen = FULLSCREEN_DESKTOP;
        settings_compute();
    }
    std::printf("tessarune: game mode (%s): fullscreen, %s\n", reason,
                ask_for_disc    ? "launcher first (no disc set up yet)"
                : show_launcher ? "launcher first"
                                : "no launcher");
    return std::nullopt;
}
