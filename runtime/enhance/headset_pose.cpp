#include "enhance/headset_pose.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr double FARTHEST = 65536;  // in the game's units

struct Matrix {
    double m[3][3];

    Matrix transposed_times(const Matrix& other) const {
        Matrix product = {};
        for (int row = 0; row < 3; ++row) {
            for (int column = 0; column < 3; ++column) {
                for (int i = 0; i < 3; ++i) {
                    product.m[row][column] += m[i][row] * other.m[i][column];
                }
            }
        }
        return product;
    }
};

bool to_matrix(const double (&xyzw)[4], Matrix& out) {
    double squares = 0;
    for (const double part : xyzw) {
        squares += part * part;
    }
    if (!(squares >= 0.5 && squares <= 1.5)) {
        return false;
    }
    const double length = std::sqrt(squares);
    const double x = xyzw[0] / length, y = xyzw[1] / length, z = xyzw[2] / length,
                 w = xyzw[3] / length;
    out = {{{1 - 2 * (y * y + z * z), 2 * (x * y - z * w), 2 * (x * z + y * w)},
            {2 * (x * y + z * w), 1 - 2 * (x * x + z * z), 2 * (y * z - x * w)},
            {2 * (x * z - y * w), 2 * (y * z + x * w), 1 - 2 * (x * x + y * y)}}};
    return true;
}

// Y and z point the other way on the console.
constexpr double TURNED[3] = {1, -1, -1};

}  // namespace

int vr_pose_to_transform(const HeadsetPose* object, const HeadsetPose* from, double units_per_meter,
                         double rotation[9], double translation[3]) {
    Matrix a, b;
    if (!object || !from || !rotation || !translation || !to_matrix(object->orientation_xyzw, a) ||
        !to_matrix(from->orientation_xyzw, b) ||
        !(units_per_meter >= 1 && units_per_meter <= FARTHEST)) {
        return 0;
    }
    const Matrix turn = b.transposed_times(a);
    double way[3] = {};
    for (int row = 0; row < 3; ++row) {
        for (int i = 0; i < 3; ++i) {
            way[row] +=
                b.m[i][row] * (object->position_m[i] - from->position_m[i]) * units_per_meter;
        }
        if (!(std::abs(way[row]) <= FARTHEST)) {
            return 0;
        }
    }
    for (int row = 0; row < 3; ++row) {
        translation[row] = TURNED[row] * way[row];
        for (int column = 0; column < 3; ++column) {
            rotation[3 * row + column] = TURNED[row] * turn.m[row][column] * TURNED[column];
        }
    }
    return 1;
}

int vr_pose_to_view(const HeadsetPose* reference, const HeadsetPose* eye, const double fov[4],
                    int width, int height, double units_per_meter, RenderPose* pose) {
    constexpr int WIDEST = 1024, HIGHEST = 512;
    constexpr double STEEPEST = 1.56, NARROWEST = 0.05, LARGEST = 32767;
    if (!pose || !fov || width < 1 || width > WIDEST || height < 1 || height > HIGHEST ||
        !std::all_of(fov, fov + 4, [](double angle) { return std::abs(angle) < STEEPEST; })) {
        return 0;
    }
    RenderPose view = {};
    if (!vr_pose_to_transform(eye, reference, units_per_meter, view.exact_rotation,
                              view.exact_translation)) {
        return 0;
    }
    const double left = std::tan(fov[0]), right = std::tan(fov[1]), up = std::tan(fov[2]),
                 down = std::tan(fov[3]);
    if (!(right - left > NARROWEST) || !(up - down > NARROWEST)) {
        return 0;
    }
    const double focal_x = width / (right - left), focal_y = height / (up - down);
    const double lens[4] = {focal_x, focal_y, -left * focal_x - width / 2.0,
                            up * focal_y - height / 2.0};
    int32_t* const fixed[4] = {&view.focal_x, &view.focal_y, &view.centre_x, &view.centre_y};
    for (int i = 0; i < 4; ++i) {
        if (!(std::abs(lens[i]) <= LARGEST)) {
            return 0;
        }
        *fixed[i] = int32_t(std::lround(lens[i] * 65536));
    }
    view.struct_size = sizeof view;
    view.projective = view.has_exact = 1;
    std::transform(view.exact_rotation, view.exact_rotation + 9, view.rotation,
                   [](double part) { return int32_t(std::lround(part * 4096)); });
    std::transform(view.exact_translation, view.exact_translation + 3, view.translation,
                   [](double part) { return int32_t(std::lround(part)); });
    *pose = view;
    return 1;
}
