// What a player's device setting names: "none", "keyboard", any gamepad, or one by its GUID.
#pragma once

#include <string>

#include "input/gamepad_ports.h"

struct InputDevice {
    int kind = INPUT_NONE;  // INPUT_...
    std::string guid;       // empty: any gamepad
};

InputDevice input_device(const std::string& setting);
