#include "input/stick_response.h"

#include <algorithm>
#include <cmath>

#include "input/console_pads.h"

namespace {

constexpr double FULL = STICK_FULL;

uint8_t to_byte(double axis) {
    const int whole = std::clamp<int>(int(std::lround(axis)), -STICK_FULL - 1, STICK_FULL);
    return uint8_t((whole >> 8) ^ 0x80);
}

}  // namespace

StickBytes psx_stick_to_dualshock(int x, int y, int deadzone, int response_floor) {
    const double rest = std::clamp<double>(deadzone, 0, FULL);
    const double floor = std::clamp<double>(response_floor, 0, FULL);
    const double length = std::hypot(x, y);
    if (rest >= FULL || length <= rest) {
        return {};
    }
    const double share = (std::min(length, FULL) - rest) / (FULL - rest);
    const double factor = (floor + (FULL - floor) * share) / length;
    return {to_byte(x * factor), to_byte(y * factor)};
}
