// The player's settings on their way to the launcher's window and back. Main thread.
#pragma once

#include <optional>

#include "app/launch_state.h"
#include "launcher/launcher_api.h"
#include "settings/settings.h"
#include "settings/settings_files.h"

// Which settings the launcher shows.
void offer_settings(BrannicLauncherCGameInfo& record);

// What is in force now, in the launcher's form. `kept` holds what only settings.toml knows.
BrannicLauncherCSettings settings_for_launcher(const LaunchState& launch,
                                               const TessaruneV4::SettingsLayer& kept);

// Puts what the player changed since `shown` into `settings`; what he left alone stays as it is
// there.
void take_launcher_settings(const BrannicLauncherCSettings& chosen,
                            const BrannicLauncherCSettings& shown, const LaunchState& launch,
                            TessaruneV4::SettingsLayer& settings);

// ---- The host's gamepad shortcuts: one list for game.toml, settings.toml and the launcher ----
// Codes: input/shortcut_codes.h.

struct HostShortcut {
    const char* word;   // in game.toml
    const char* label;  // in the launcher
    int32_t decltype(TessaruneV4::Settings::hotkeys)::*in_force;
    std::optional<int32_t> decltype(TessaruneV4::SettingsLayer::hotkeys)::*chosen;

    int32_t usual() const { return TessaruneV4::Settings().hotkeys.*in_force; }
};

#define SHORTCUT(key)                               \
    &decltype(TessaruneV4::Settings::hotkeys)::key, \
        &decltype(TessaruneV4::SettingsLayer::hotkeys)::key
inline constexpr HostShortcut HOST_SHORTCUTS[] = {
    {"rewind", "Rewind", SHORTCUT(rewind_pad)},
    {"save_state_menu", "Save states", SHORTCUT(save_state_menu_pad)},
    {"fast_forward", "Fast-forward", SHORTCUT(fast_forward_pad)},
    {"fast_forward_toggle", "Fast-forward toggle", SHORTCUT(fast_forward_toggle_pad)},
};
#undef SHORTCUT

// One button may be a shortcut by itself, when the game's configuration says so.
struct DirectShortcut {
    size_t shortcut;  // its place in the list
    int code;
};

std::optional<DirectShortcut> direct_shortcut(const TessaruneV4::RuntimeConfig& config);
