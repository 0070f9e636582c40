// From the stick of a host's gamepad to the bytes of the console's.
#pragma once

#include <cstdint>

struct StickBytes {
    uint8_t x = 0x80, y = 0x80;  // 0x80 is the centre

    bool operator==(const StickBytes&) const = default;
};

// Both axes together, so that diagonals keep their direction. The stick rests within `deadzone` and
// begins with `response_floor` when it leaves it, for games with a dead zone of their own; both 0
// to 32767.
StickBytes psx_stick_to_dualshock(int x, int y, int deadzone, int response_floor);
