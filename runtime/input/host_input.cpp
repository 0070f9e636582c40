#include "input/host_input.h"

#include <SDL3/SDL.h>

#include <algorithm>
#include <bitset>
#include <vector>

#include "input/host_keymap.h"

HostInput g_host_input;

namespace {

struct SeenGamepad {
    SDL_Gamepad* gamepad;
    uint32_t look;  // at which it was read
    GamepadState state;
};

struct {
    std::bitset<HOST_KEYS> tapped;  // since the last look
    std::bitset<HOST_KEYS> taken;   // by a hotkey, and not let go yet
    uint32_t look = 1;
    std::vector<SeenGamepad> gamepads;
} s;

bool presses_hotkey(SDL_Scancode key, uint16_t modifiers) {
    const uint32_t code = SDL_GetKeyFromScancode(key, SDL_KMOD_NONE, false);
    for (int hotkey = HOTKEY_FULLSCREEN; hotkey <= HOTKEY_OPEN_LAUNCHER; ++hotkey) {
        if (host_keymap_match_event(hotkey, code, key, modifiers)) {
            return true;
        }
    }
    return false;
}

}  // namespace

void host_input_sample() {
    ++s.look;
    HostInput& input = g_host_input;
    input.modifiers = uint16_t(SDL_GetModState());
    int count = 0;
    const bool* keys = SDL_GetKeyboardState(&count);
    for (int key = 0; key < std::min(count, int(HOST_KEYS)); ++key) {
        const bool held = keys[key] || s.tapped[size_t(key)];
        if (held && !input.held[size_t(key)]) {
            s.taken[size_t(key)] = presses_hotkey(SDL_Scancode(key), input.modifiers);
        }
        input.held[size_t(key)] = held;
        input.free[size_t(key)] = held && !s.taken[size_t(key)];
    }
    s.tapped.reset();
}

void host_input_note_event(const SDL_Event& event) {
    if (event.type == SDL_EVENT_KEY_DOWN && !event.key.repeat &&
        size_t(event.key.scancode) < HOST_KEYS) {
        s.tapped[size_t(event.key.scancode)] = true;
    }
}

const GamepadState& gamepad_state(SDL_Gamepad* gamepad) {
    static const GamepadState NOTHING;
    if (!gamepad) {
        return NOTHING;
    }
    auto seen = std::find_if(s.gamepads.begin(), s.gamepads.end(),
                             [gamepad](const auto& entry) { return entry.gamepad == gamepad; });
    if (seen == s.gamepads.end()) {
        constexpr size_t MOST = 16;  // closed ones are forgotten with the others
        if (s.gamepads.size() == MOST) {
            s.gamepads.clear();
        }
        seen = s.gamepads.insert(s.gamepads.end(), {gamepad, 0, {}});
    }
    if (seen->look != s.look) {
        seen->look = s.look;
        seen->state = {};
        for (int button = 0;
             button < std::min(int(SDL_GAMEPAD_BUTTON_COUNT), GamepadState::BUTTONS_KNOWN);
             ++button) {
            seen->state.buttons |=
                uint32_t(SDL_GetGamepadButton(gamepad, SDL_GamepadButton(button))) << button;
        }
        for (size_t axis = 0; axis < seen->state.axes.size(); ++axis) {
            seen->state.axes[axis] = SDL_GetGamepadAxis(gamepad, SDL_GamepadAxis(axis));
        }
    }
    return seen->state;
}
