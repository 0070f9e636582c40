#include "gpu/colour_model.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstring>
#include <new>

struct ColorLut {
    uint8_t rgb[0x8000][3];
    bool passthrough;
};

namespace {

struct Chromaticity {
    double x, y;
};

using Matrix = std::array<std::array<double, 3>, 3>;
using Vector = std::array<double, 3>;

constexpr Chromaticity WHITE = {0.3127, 0.329};  // D65, of televisions and displays alike

struct Television {
    const char* name;
    Chromaticity primaries[3];
    double gamma;             // exponent from signal to light, with no strength applied
    double default_strength;  // negative: strength does not count
    double gain, lift;        // brightest and darkest light
};

constexpr Television TELEVISIONS[] = {
    {"raw", {}, 1, 0, 1, 0},
    {"crt", {{0.63, 0.34}, {0.31, 0.595}, {0.155, 0.07}}, 2.4, 0, 0.92, 0.004},
    {"composite", {{0.63, 0.34}, {0.31, 0.595}, {0.155, 0.07}}, 2.4, 0.25, 0.9, 0.012},
    {"trinitron", {{0.625, 0.34}, {0.28, 0.595}, {0.155, 0.07}}, 2.35, -1, 0.95, 0.002},
};

constexpr Chromaticity SRGB[3] = {{0.64, 0.33}, {0.30, 0.60}, {0.15, 0.06}};
constexpr Chromaticity P3[3] = {{0.68, 0.32}, {0.265, 0.69}, {0.15, 0.06}};

Vector multiply(const Matrix& m, const Vector& v) {
    Vector result;
    for (int i = 0; i < 3; ++i) {
        result[i] = m[i][0] * v[0] + m[i][1] * v[1] + m[i][2] * v[2];
    }
    return result;
}

Matrix invert(const Matrix& m) {
    // Cofactor of row i, column j; the cyclic order of rows and columns brings its sign along.
    auto cofactor = [&m](int i, int j) {
        int a = (i + 1) % 3, b = (i + 2) % 3, c = (j + 1) % 3, d = (j + 2) % 3;
        return m[a][c] * m[b][d] - m[a][d] * m[b][c];
    };
    double determinant =
        m[0][0] * cofactor(0, 0) + m[0][1] * cofactor(0, 1) + m[0][2] * cofactor(0, 2);
    Matrix result;
    for (int i = 0; i < 3; ++i) {
        for (int j = 0; j < 3; ++j) {
            result[i][j] = cofactor(j, i) / determinant;
        }
    }
    return result;
}

Vector to_xyz(Chromaticity c) {
    return {c.x / c.y, 1, (1 - c.x - c.y) / c.y};
}

// From linear light of these primaries to the XYZ colour space.
Matrix rgb_to_xyz(const Chromaticity (&primaries)[3]) {
    Matrix columns;
    for (int j = 0; j < 3; ++j) {
        const Vector xyz = to_xyz(primaries[j]);
        for (int i = 0; i < 3; ++i) {
            columns[i][j] = xyz[i];
        }
    }
    const Vector scale = multiply(invert(columns), to_xyz(WHITE));
    for (auto& row : columns) {
        for (int j = 0; j < 3; ++j) {
            row[j] *= scale[j];
        }
    }
    return columns;
}

uint8_t encode_srgb(double light) {
    double value = light <= 0.0031308 ? 12.92 * light : 1.055 * std::pow(light, 1 / 2.4) - 0.055;
    return uint8_t(std::clamp(value, 0.0, 1.0) * 255 + 0.5);
}

void fill(ColorLut& table, const Television& tv, const ColorLutParams& params) {
    double gamma = tv.gamma;
    if (tv.default_strength >= 0) {
        double strength = params.strength < 0 ? tv.default_strength : params.strength;
        gamma += 0.4 * std::min(strength, 1.0);
    }
    double light[32];
    for (int i = 0; i < 32; ++i) {
        light[i] = std::min(tv.gain * std::pow(i / 31.0, gamma), 1.0);
    }
    const Matrix from_tv = rgb_to_xyz(tv.primaries);
    const Matrix to_display = invert(rgb_to_xyz(params.gamut == 1 ? P3 : SRGB));
    for (int color = 0; color < 0x8000; ++color) {
        const Vector rgb = {light[color & 31], light[color >> 5 & 31], light[color >> 10]};
        const Vector shown = multiply(to_display, multiply(from_tv, rgb));
        for (int i = 0; i < 3; ++i) {
            table.rgb[color][i] =
                encode_srgb(tv.lift + std::clamp(shown[i], 0.0, 1.0) * (1 - tv.lift));
        }
    }
}

}  // namespace

int screen_kind_from_name(const char* name, int* kind) {
    for (int i = 0; name && kind && i < int(std::size(TELEVISIONS)); ++i) {
        if (std::strcmp(name, TELEVISIONS[i].name) == 0) {
            *kind = i;
            return 1;
        }
    }
    return 0;
}

ColorLut* color_lut_create(const ColorLutParams* params) {
    ColorLut* table = new (std::nothrow) ColorLut;
    if (!table) {
        return nullptr;
    }
    table->passthrough = !params || params->kind <= SCREEN_RAW || params->kind > SCREEN_TRINITRON;
    if (!table->passthrough) {
        fill(*table, TELEVISIONS[params->kind], *params);
        return table;
    }
    for (int color = 0; color < 0x8000; ++color) {
        for (int i = 0; i < 3; ++i) {
            int channel = color >> (5 * i) & 31;
            table->rgb[color][i] = uint8_t(channel << 3 | channel >> 2);
        }
    }
    return table;
}

void color_lut_destroy(ColorLut* table) {
    delete table;
}

int color_lut_is_passthrough(const ColorLut* table) {
    return table && table->passthrough;
}

void color_lut_map555(const ColorLut* table, uint16_t color, uint8_t* r, uint8_t* g, uint8_t* b) {
    const uint8_t* rgb = table->rgb[color & 0x7FFF];
    *r = rgb[0];
    *g = rgb[1];
    *b = rgb[2];
}
