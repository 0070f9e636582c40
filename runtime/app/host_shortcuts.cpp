#include "app/host_shortcuts.h"

#include <SDL3/SDL.h>

#include "input/shortcut_codes.h"

std::optional<DirectShortcut> direct_shortcut(const TessaruneV4::RuntimeConfig& config) {
    const auto& pads = config.controller;
    const int button = SDL_GetGamepadButtonFromString(pads.direct_shortcut_button.c_str());
    for (size_t i = 0; i < std::size(HOST_SHORTCUTS); ++i) {
        if (pads.direct_shortcut == HOST_SHORTCUTS[i].word && button >= 0 && button <= 25) {
            return DirectShortcut{i, SHORTCUT_CHORDS + (1 << button)};
        }
    }
    return std::nullopt;
}
