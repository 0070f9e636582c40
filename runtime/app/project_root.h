// What the readers of configuration files have in common. Main thread.
#pragma once

#include <filesystem>
#include <string>

namespace TessaruneV4 {

// The folder that paths in a configuration file are relative to.
std::filesystem::path find_project_root(const std::filesystem::path& config_file);

// What the names of generated files begin with, for an executable or image of this name.
std::string derive_out_stem(const std::string& name);

}  // namespace TessaruneV4
