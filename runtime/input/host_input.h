// The host's keyboard and gamepads, looked at once and then read by all: the game's pads, shortcuts
// and menus see the same moment. Presses come from events and wait until the game or a menu has
// read them, so that none is lost, however short it is. Emulation thread only.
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
    // Down now: for hotkeys that act as long as they are held.
    std::array<bool, HOST_KEYS> held = {};
    // For the game's pads and for menus: without the keys that a hotkey took, until they are let
    // go.
    std::array<bool, HOST_KEYS> free = {};
    uint32_t mouse_buttons = 0;  // the same for the mouse, as SDL's mask
    uint16_t modifiers = 0;      // of keys that are down now
};

extern HostInput g_host_input;

// Looks at everything again, once for each time that somebody needs to know what is held by then.
void host_input_sample();

// Sees every event first: presses are queued with the modifiers that they came with.
void host_input_note_event(const SDL_Event& event);

// A menu has read what the last look gave. For the game the polls of its pads tell that.
void host_input_was_read();

// One gamepad as it was at the last look; null has nothing pressed.
const GamepadState& gamepad_state(SDL_Gamepad* gamepad);

// For the debug server: counts as down beside what the devices say, until it is let go. The event
// goes through SDL's queue like any other. Buttons are those of player 1's gamepad.
void host_input_hold_key(int scancode, bool down);
void host_input_hold_button(int button, bool down);
