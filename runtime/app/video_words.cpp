#include "app/video_words.h"

#include "support/ascii.h"

namespace TessaruneV4 {

const std::vector<TomlWord> renderer_words = {{"software", 0}, {"opengl", 1}, {"vulkan", 2}};

const std::vector<TomlWord> vsync_words = {{"on", 1},        {"vsync", 1},     {"off", 0},
                                           {"immediate", 0}, {"adaptive", -1}, {"vrr", 2}};

const std::vector<TomlWord> fmv_filter_words = {
    {"nearest", 0}, {"bilinear", 1}, {"sharp", 2}, {"bicubic", 3}};

const std::vector<TomlWord> antialiasing_words = {{"off", 0}, {"fxaa", 1}, {"fxaa_hq", 2}};

const std::vector<TomlWord> frame_generation_words = {{"redraw", 0}, {"reprojection", 1}};

namespace {

// The whole text as a number from 1 to 99; 0 for anything else.
int side_of_ratio(const std::string& text) {
    try {
        size_t used = 0;
        const int side = std::stoi(text, &used);
        return used == text.size() && side >= 1 && side <= 99 ? side : 0;
    } catch (const std::exception&) {
        return 0;
    }
}

}  // namespace

bool parse_aspect_ratio(const std::string& text, int& width, int& height) {
    const size_t colon = text.find(':');
    if (colon == std::string::npos) {
        return false;
    }
    const int w = side_of_ratio(text.substr(0, colon));
    const int h = side_of_ratio(text.substr(colon + 1));
    if (!w || !h || 3 * w < 4 * h || 9 * w > 32 * h) {
        return false;
    }
    width = w;
    height = h;
    return true;
}

PadMode pad_mode_from_string(const std::string& text, PadMode fallback) {
    if (equal_ignoring_case(text, "hybrid")) {
        config_error(
            "[controller] pad mode \"hybrid\" is not selectable. Hybrid is a game-owned mod "
            "policy, not a game.toml value. Use \"analog\" or \"digital\" here.");
    }
    return pad_mode_from_settings_string(text, fallback);
}

PadMode pad_mode_from_settings_string(const std::string& text, PadMode fallback) {
    if (equal_ignoring_case(text, "analog") || equal_ignoring_case(text, "hybrid")) {
        return PAD_MODE_ANALOG;
    }
    return equal_ignoring_case(text, "digital") ? PAD_MODE_DIGITAL : fallback;
}

const char* pad_mode_to_string(int mode) {
    return mode == PAD_MODE_DIGITAL ? "digital" : "analog";
}

}  // namespace TessaruneV4
