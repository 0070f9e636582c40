// The gamepad shortcuts of the host: one list for game.toml, settings.toml and the launcher. Codes:
// input/shortcut_codes.h.
#pragma once

#include <optional>

#include "app/runtime_config.h"
#include "settings/settings.h"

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
