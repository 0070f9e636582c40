#include "enhance/motion_blend.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <numbers>

#include "enhance/motion_sets.h"

namespace {

constexpr double ONE = 4096;
constexpr int MOST_CHANGE = 4096;  // of the elements of what is no rotation

struct Quaternion {
    double w, x, y, z;

    double dot(const Quaternion& q) const { return w * q.w + x * q.x + y * q.y + z * q.z; }
    Quaternion operator*(double f) const { return {w * f, x * f, y * f, z * f}; }
    Quaternion operator+(const Quaternion& q) const { return {w + q.w, x + q.x, y + q.y, z + q.z}; }
};

// Rows of length 1, at right angles, as far as 12 bits allow.
bool is_orthonormal(const MotionRotation& m) {
    constexpr double LENGTH_ERROR = 163.84, ANGLE_ERROR = 671088.64;
    const auto dot = [&m](int a, int b) {
        return double(m[3 * a]) * m[3 * b] + double(m[3 * a + 1]) * m[3 * b + 1] +
               double(m[3 * a + 2]) * m[3 * b + 2];
    };
    for (int row = 0; row < 3; ++row) {
        if (std::abs(std::sqrt(dot(row, row)) - ONE) > LENGTH_ERROR ||
            std::abs(dot(row, (row + 1) % 3)) > ANGLE_ERROR) {
            return false;
        }
    }
    return true;
}

bool is_mirrored(const MotionRotation& m) {
    const auto minor = [&m](int a, int b) {
        return double(m[3 + a]) * m[6 + b] - double(m[3 + b]) * m[6 + a];
    };
    return m[0] * minor(1, 2) - m[1] * minor(0, 2) + m[2] * minor(0, 1) < 0;
}

Quaternion quaternion_of(const MotionRotation& rotation, bool mirrored) {
    double m[3][3];
    for (int i = 0; i < 9; ++i) {
        m[i / 3][i % 3] = rotation[i] / ONE * (mirrored && i >= 6 ? -1 : 1);
    }
    Quaternion q;
    const double trace = m[0][0] + m[1][1] + m[2][2];
    if (trace > 0) {
        const double s = 2 * std::sqrt(trace + 1);
        q = {s / 4, (m[2][1] - m[1][2]) / s, (m[0][2] - m[2][0]) / s, (m[1][0] - m[0][1]) / s};
    } else if (m[0][0] > m[1][1] && m[0][0] > m[2][2]) {
        const double s = 2 * std::sqrt(std::max(1 + m[0][0] - m[1][1] - m[2][2], 1e-12));
        q = {(m[2][1] - m[1][2]) / s, s / 4, (m[0][1] + m[1][0]) / s, (m[0][2] + m[2][0]) / s};
    } else if (m[1][1] > m[2][2]) {
        const double s = 2 * std::sqrt(std::max(1 + m[1][1] - m[0][0] - m[2][2], 1e-12));
        q = {(m[0][2] - m[2][0]) / s, (m[0][1] + m[1][0]) / s, s / 4, (m[1][2] + m[2][1]) / s};
    } else {
        const double s = 2 * std::sqrt(std::max(1 + m[2][2] - m[0][0] - m[1][1], 1e-12));
        q = {(m[1][0] - m[0][1]) / s, (m[0][2] + m[2][0]) / s, (m[1][2] + m[2][1]) / s, s / 4};
    }
    return q * (1 / std::sqrt(q.dot(q)));
}

void to_rotation(const Quaternion& q, bool mirrored, MotionRotation& out) {
    const double m[9] = {1 - 2 * (q.y * q.y + q.z * q.z), 2 * (q.x * q.y - q.w * q.z),
                         2 * (q.x * q.z + q.w * q.y),     2 * (q.x * q.y + q.w * q.z),
                         1 - 2 * (q.x * q.x + q.z * q.z), 2 * (q.y * q.z - q.w * q.x),
                         2 * (q.x * q.z - q.w * q.y),     2 * (q.y * q.z + q.w * q.x),
                         1 - 2 * (q.x * q.x + q.y * q.y)};
    for (int i = 0; i < 9; ++i) {
        const long element = std::lround(m[i] * ONE * (mirrored && i >= 6 ? -1 : 1));
        out[i] = int16_t(std::clamp(element, -32768l, 32767l));
    }
}

double angle_of(double dot) {
    return 2 * std::acos(std::min(std::abs(dot), 1.0));
}

}  // namespace

MotionTurn motion_turn(const MotionRotation& from, const MotionRotation& to) {
    if (!is_orthonormal(from) || !is_orthonormal(to)) {
        return {};
    }
    const bool from_mirrored = is_mirrored(from), to_mirrored = is_mirrored(to);
    return {true, from_mirrored != to_mirrored,
            angle_of(quaternion_of(from, from_mirrored).dot(quaternion_of(to, to_mirrored)))};
}

bool motion_blend_rotation(const MotionRotation& from, const MotionRotation& to,
                           MotionRotation& result, double phase, double most_angle) {
    constexpr double NO_ANGLE = 1e-6;
    most_angle = most_angle > 0 ? most_angle : std::numbers::pi;
    const MotionTurn turn = motion_turn(from, to);
    if (turn.are_rotations && !turn.one_is_mirrored && turn.angle <= most_angle) {
        const bool mirrored = is_mirrored(to);
        const Quaternion older = quaternion_of(from, mirrored);
        Quaternion newer = quaternion_of(to, mirrored);
        newer = older.dot(newer) < 0 ? newer * -1 : newer;  // the short way round
        const double half = turn.angle / 2;
        const bool is_tiny = half <= NO_ANGLE;
        const double before = is_tiny ? 1 - phase : std::sin((1 - phase) * half) / std::sin(half);
        const double after = is_tiny ? phase : std::sin(phase * half) / std::sin(half);
        to_rotation(older * before + newer * after, mirrored, result);
        return true;
    }
    if (!turn.are_rotations && std::equal(from, from + 9, to, [](int a, int b) {
            return std::abs(a - b) <= MOST_CHANGE;
        })) {
        std::transform(from, from + 9, to, result,
                       [phase](int a, int b) { return int16_t(std::lround(a + phase * (b - a))); });
        return true;
    }
    std::copy_n(to, 9, result);
    return false;
}

int psx_motion_blend_matrix(const PSXMotionMatrix* older, const PSXMotionMatrix* newer,
                            PSXMotionMatrix* result, double phase, double most_angle) {
    PSXMotionMatrix blended = *newer;
    const bool done = motion_blend_rotation(older->rotation, newer->rotation, blended.rotation,
                                            phase, most_angle);
    for (int i = 0; done && i < 3; ++i) {
        const double from = older->translation[i], to = newer->translation[i];
        blended.translation[i] = int32_t(std::lround(from + phase * (to - from)));
    }
    *result = blended;
    return done;
}
