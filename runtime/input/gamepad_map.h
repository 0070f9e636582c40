// Which gamepad buttons and axes press which console buttons: input.ini, with a common table and
// one for each gamepad that has its own. Emulation thread only.
#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <vector>

#include "input/input_file.h"
#include "support/c_linkage.h"

struct PlayerInput;

constexpr int ROW_LEFT_STICK = 16, ROW_RIGHT_STICK = 20;  // up, down, left, right

struct GamepadRow {
    const char* name;            // the key in input.ini
    uint16_t pad_bit;            // that it presses; 0 for the directions of sticks
    uint16_t dpad_bit;           // that a stick presses too on a pad without sticks
    const char* default_source;  // as in input.ini
};
extern const std::array<GamepadRow, GAMEPAD_ROWS> GAMEPAD_ROW;

// Any active source presses the row.
using GamepadMap = std::array<std::vector<GamepadSource>, GAMEPAD_ROWS>;

PSX_C_BEGIN

// Reads input.ini and keybinds.ini beside the program, and writes them where they are missing. Also
// after they were changed.
void load_input_config(const char* program);

// For ports without one of their own, in place of the file's; 0 to 32767.
void psx_input_set_deadzone(int deadzone);

PSX_C_END

// The file's rows, and the file of a player who has changed nothing.
extern const PadLayout PSX_PAD_LAYOUT;

// The table of the port's gamepad, or the common one.
const GamepadMap& controller_map_for(const PlayerInput& player);
const GamepadMap& common_gamepad_map();

int axis_threshold(int deadzone);  // the common one for less than 0
