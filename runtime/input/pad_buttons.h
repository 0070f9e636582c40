// What is held on the host's gamepads, in the console's terms. Emulation thread only.
#pragma once

#include <array>
#include <cstdint>
#include <functional>

#include "input/gamepad_map.h"

struct PlayerInput;
struct GamepadState;

// Gamepad shortcuts. Their codes: input/shortcut_codes.h.
enum {
    SHORTCUT_REWIND = 0,
    SHORTCUT_SAVESTATE_MENU,
    SHORTCUT_FAST_FORWARD,
    SHORTCUT_FAST_FORWARD_TOGGLE
};

int dev_any_input_enabled(void);  // PSX_DEV_INPUT: any device plays for player 1

bool hotkey_shortcut_down(int shortcut, int code);

// How far a stick moves at once when it leaves the dead zone; 0 to 32767.
void psx_input_set_response_floor(int floor);

// ---- One gamepad ----

// Who reads the sticks: the game's pad has some, or they press its directions.
enum class Sticks { OF_THEIR_OWN, PRESS_DPAD };

struct GamepadReader {
    const GamepadState& state;
    const GamepadMap& map;
    int threshold;           // of axes, to be passed
    uint32_t held_back = 0;  // SDL buttons, as bits, that do not count

    // The console's button word, active low.
    uint16_t buttons(Sticks sticks) const;

    // Left X and Y, right X and Y.
    std::array<uint8_t, 4> sticks() const;

    bool dpad_active() const;  // pressed by anything but a stick

  private:
    bool is_active(const GamepadSource& source) const;
    bool is_pressed(size_t row, bool without_sticks) const;
    void read_stick(size_t row, int axis, uint8_t* bytes) const;
};

// With the table and the dead zone of the port.
GamepadReader gamepad_of(const PlayerInput& player, uint32_t held_back = 0);

// For menus: the console's buttons on the port's gamepad, active low. Sticks are left out.
uint16_t controller_pad_buttons(const PlayerInput& player, uint32_t held_back);

// ---- Sticks, in the bytes of the console's pads ----

struct StickBytes {
    uint8_t x = 0x80, y = 0x80;  // 0x80 is the centre

    bool operator==(const StickBytes&) const = default;
};

// Both axes together, so that diagonals keep their direction. The stick rests within `deadzone` and
// begins with `response_floor` when it leaves it, for games with a dead zone of their own; both 0
// to 32767.
StickBytes psx_stick_to_dualshock(int x, int y, int deadzone, int response_floor);

// ---- All gamepads ----

// Every gamepad that is there, with the common table.
void for_any_gamepad(const std::function<void(const GamepadReader&)>& read);
