// Rotations between two others. Private to runtime/enhance; any thread.
#pragma once

#include <cstdint>
#include <optional>

using MotionRotation = int16_t[9];

// The angle from one to the other in radians; nothing when they are no rotations, or one of them
// also mirrors.
struct MotionTurn {
    bool are_rotations = false;  // or mirrored ones
    bool one_is_mirrored = false;
    double angle = 0;
};
MotionTurn motion_turn(const MotionRotation& from, const MotionRotation& to);

// False, with the newer one as the result, when they lie too far apart.
bool motion_blend_rotation(const MotionRotation& from, const MotionRotation& to,
                           MotionRotation& result, double phase, double most_angle);
