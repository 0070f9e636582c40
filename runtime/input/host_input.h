// The host's keyboard and gamepads, looked at once and then read by all: the game's pads, shortcuts
// and menus see the same moment. Emulation thread only.
#pragma once

#include <array>
#include <cstdint>

#include "input/psx_keybinds.h"

struct SDL_Gamepad;
union SDL_Event;

struct GamepadState {
    static constexpr int BUTTONS_KNOWN = 26, AXES_KNOWN = 6;

    uint32_t buttons = 0;  // a bit for each of SDL's
    std::array<int16_t, AXES_KNOWN> axes = {};

    bool holds(int button) const { return button < BUTTONS_KNOWN && buttons >> button & 1; }
};

struct HostInput {
    // Held now, or pressed and let go since the last look.
    std::array<bool, HOST_KEYS> held = {};
    // The same for the game: a key that a hotkey took stays away until it is let go.
    std::array<bool, HOST_KEYS> free = {};
    uint16_t modifiers = 0;
};

extern HostInput g_host_input;

// Looks at everything again, once for each time that somebody needs to know what is held by then.
void host_input_sample();

// Sees every event first, so that a key that is down for less than a frame still counts.
void host_input_note_event(const SDL_Event& event);

// One gamepad as it was at the last look; null has nothing pressed.
const GamepadState& gamepad_state(SDL_Gamepad* gamepad);
