#include "render/gl/gl_screenshots.h"

#include <algorithm>
#include <cstdio>
#include <string>
#include <vector>

#include "frontend/picture/present_telemetry.h"
#include "render/gl/gl_state.h"
#include "support/environment.h"
#include "support/png.h"

namespace {

struct Shot {
    std::vector<uint8_t> pixels;  // RGB, from the top
    bool generated;
    unsigned long long frame;  // of the game, counted since the start
};

// Pictures in a row are written when there are enough: files take longer than the game waits.
struct {
    std::string path;
    int width = 0, height = 0;
    std::vector<Shot> shots;  // empty: none is running
    unsigned long long frames = 0;
} burst;

std::vector<uint8_t> read_window(const GlSurface& window) {
    const size_t row = size_t(window.width) * 3;
    std::vector<uint8_t> pixels(row * size_t(window.height));
    gl.BindFramebuffer(GL_FRAMEBUFFER, window.framebuffer);
    gl.PixelStorei(GL_PACK_ALIGNMENT, 1);
    gl.ReadPixels(0, 0, window.width, window.height, GL_RGB, GL_UNSIGNED_BYTE, pixels.data());
    gl.PixelStorei(GL_PACK_ALIGNMENT, 4);
    for (size_t top = 0, bottom = size_t(window.height) - 1; top < bottom; ++top, --bottom) {
        std::swap_ranges(pixels.begin() + ptrdiff_t(top * row),
                         pixels.begin() + ptrdiff_t((top + 1) * row),
                         pixels.begin() + ptrdiff_t(bottom * row));
    }
    return pixels;
}

bool write(const std::string& path, const std::vector<uint8_t>& pixels, int width, int height) {
    return write_png(path, pixels.data(), uint32_t(width), uint32_t(height), 3);
}

// Returns whether all of them were written.
bool write_burst(size_t wanted) {
    bool written = burst.shots.size() == wanted;
    for (size_t i = 0; i < burst.shots.size(); ++i) {
        const Shot& shot = burst.shots[i];
        char name[64];
        std::snprintf(name, sizeof name, "_%02zu_%c_f%llu.png", i, shot.generated ? 'g' : 'r',
                      shot.frame);
        written &= write(burst.path + name, shot.pixels, burst.width, burst.height);
    }
    burst.shots.clear();
    return written;
}

void continue_burst(const GlSurface& window, bool generated, size_t wanted) {
    if (burst.shots.empty()) {
        char path[SCREENSHOT_PATH_BYTES];
        if (!present_shot_take(path, sizeof path)) {
            return;
        }
        burst.path = path;
        burst.width = window.width;
        burst.height = window.height;
    }
    const bool same_size = window.width == burst.width && window.height == burst.height;
    if (same_size) {
        burst.shots.push_back({read_window(window), generated, burst.frames});
    }
    if (!same_size || burst.shots.size() == wanted) {
        present_shot_done(write_burst(wanted));
    }
}

}  // namespace

void gl_take_screenshots(const GlSurface& window, bool generated) {
    constexpr int LONGEST_BURST = 240;
    static const int wanted =
        std::clamp(environment_integer("PSX_PRESENT_SHOT_BURST").value_or(0), 0, LONGEST_BURST);
    static EnvSwitch only_generated("PSX_PRESENT_SHOT_GENERATED", EnvRule::OFF_UNLESS_SET);
    burst.frames += !generated;
    if (wanted > 0) {
        continue_burst(window, generated, size_t(wanted));
        return;
    }
    char path[SCREENSHOT_PATH_BYTES];
    if ((generated || !only_generated.on()) && present_shot_take(path, sizeof path)) {
        present_shot_done(write(path, read_window(window), window.width, window.height));
    }
}
