// Fills RuntimeConfig from a game.toml that is already parsed. Main thread.
#pragma once

#include "app/runtime_config.h"
#include "support/toml_keys.h"

namespace TessaruneV4 {

// Throws at the first value that cannot be used.
RuntimeConfig parse_runtime_block(TomlTable document);

}  // namespace TessaruneV4
