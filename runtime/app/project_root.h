// The folder that paths in a configuration file are relative to. Main thread.
#pragma once

#include <filesystem>

namespace TessaruneV4 {

std::filesystem::path find_project_root(const std::filesystem::path& config_file);

}  // namespace TessaruneV4
