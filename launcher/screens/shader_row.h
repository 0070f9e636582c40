// Presets for post-processing, from the folder assets/shaders. Window thread.
#pragma once

#include <filesystem>
#include <string>
#include <vector>

#include "launcher/model.h"

struct ShaderPresetEntry {
    std::string name;
    std::filesystem::path path;
};

// By name. Hidden and private files, and those in such folders, are left out.
std::vector<ShaderPresetEntry> find_shader_presets(const std::filesystem::path& folder);

void draw_shader_row(LauncherModel& m);  // nothing where the host offers no shaders
