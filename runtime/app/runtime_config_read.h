// Fills RuntimeConfig from a game.toml that is already parsed. Main thread.
#pragma once

#include <filesystem>

#include "app/runtime_config.h"
#include "support/toml_keys.h"

namespace TessaruneV4 {

// Throws at the first value that cannot be used. Paths are taken relative to `project_root`.
RuntimeConfig parse_runtime_block(TomlTable document, const std::filesystem::path& project_root);

}  // namespace TessaruneV4
