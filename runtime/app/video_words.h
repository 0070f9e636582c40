// Words that game.toml and settings.toml share for video and pads, and the codes behind them. No
// state; any thread.
#pragma once

#include <string>
#include <vector>

#include "app/runtime_config.h"
#include "support/toml_keys.h"

namespace TessaruneV4 {

extern const std::vector<TomlWord> renderer_words;          // software, opengl, vulkan
extern const std::vector<TomlWord> vsync_words;             // -1 adaptive, 0 off, 1 on, 2 variable
extern const std::vector<TomlWord> antialiasing_words;      // off, fxaa, fxaa_hq
extern const std::vector<TomlWord> frame_generation_words;  // redraw, reprojection
extern const std::vector<TomlWord> fmv_filter_words;        // nearest, bilinear, sharp, bicubic

// "W:H", no narrower than 4:3 and no wider than 32:9.
bool parse_aspect_ratio(const std::string& text, int& width, int& height);

// game.toml: throws for "hybrid", which is no mode that a configuration may choose.
PadMode pad_mode_from_string(const std::string& text, PadMode fallback);

// settings.toml: never throws; "hybrid" counts as analog.
PadMode pad_mode_from_settings_string(const std::string& text, PadMode fallback);
const char* pad_mode_to_string(int mode);

}  // namespace TessaruneV4
