#include "render/gl/gl_scale.h"

#include <algorithm>
#include <charconv>
#include <cstring>

#include "gpu/gpu_ports.h"

namespace {

constexpr uint64_t MIB = 1 << 20, DEFAULT_BUDGET = 2048 * MIB;
constexpr uint64_t BYTES_PER_PIXEL = 8;  // colour, depth and stencil

}  // namespace

uint64_t gl_parse_budget(const char* text) {
    uint64_t mib = 0;
    const char* end = text ? text + std::strlen(text) : nullptr;
    const auto [rest, error] = std::from_chars(text, end, mib);
    const bool valid = text != end && rest == end && error == std::errc() && mib < DEFAULT_BUDGET;
    return valid ? mib * MIB : DEFAULT_BUDGET;
}

int gl_fitting_scale(int requested, const GlScaleLimits& limits, const char** reason) {
    *reason = "";
    int scale = std::clamp(requested, 1, GL_LARGEST_SCALE);
    if (requested > GL_LARGEST_SCALE) {
        *reason = "ceiling";
    }
    for (; scale > 1; --scale) {
        const uint64_t bytes =
            uint64_t(VRAM_WIDTH * VRAM_HEIGHT) * BYTES_PER_PIXEL * uint64_t(scale * scale);
        if (limits.largest_texture > 0 && VRAM_WIDTH * scale > limits.largest_texture) {
            *reason = "texture limit";
        } else if (limits.budget && bytes > limits.budget) {
            *reason = "memory budget";
        } else {
            break;
        }
    }
    return scale;
}
