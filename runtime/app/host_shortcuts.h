// The gamepad shortcuts of the host: one list for game.toml, settings.toml and the launcher. Codes:
// input/pad_buttons.h.
#pragma once

#include <optional>

#include "app/runtime_config.h"
#include "app/user_settings.h"
#include "frontend/frontend_settings.h"

struct HostShortcut {
    const char* word;   // in game.toml
    const char* label;  // in the launcher
    int FrontendSettings::*in_force;
    std::optional<int32_t> TessaruneV4::UserSettings::Hotkeys::*chosen;
    int usual;
};

inline constexpr HostShortcut host_shortcuts[] = {
    {"rewind", "Rewind", &FrontendSettings::rewind_buttons,
     &TessaruneV4::UserSettings::Hotkeys::rewind_pad, 1272},
    {"save_state_menu", "Save states", &FrontendSettings::savestate_menu_buttons,
     &TessaruneV4::UserSettings::Hotkeys::save_state_menu_pad, 2040},
    {"fast_forward", "Fast-forward", &FrontendSettings::fast_forward_buttons,
     &TessaruneV4::UserSettings::Hotkeys::fast_forward_pad, 1528},
    {"fast_forward_toggle", "Fast-forward toggle", &FrontendSettings::fast_forward_toggle_buttons,
     &TessaruneV4::UserSettings::Hotkeys::fast_forward_toggle_pad, 0},
};

// One button may be a shortcut by itself, when the game's configuration says so.
struct DirectShortcut {
    size_t shortcut;  // its place in the list
    int code;
};

std::optional<DirectShortcut> direct_shortcut(const TessaruneV4::RuntimeConfig& config);
