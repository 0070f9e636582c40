// The command line. No option is ever an error: unknown ones and missing values are dropped. Main
// thread.
#pragma once

#include <optional>

#include "app/launch_state.h"

// Also PSX_HEADLESS and PSX_HIDDEN_WINDOW, which say the same as two of the options.
std::optional<int> read_command_line(LaunchState& launch);

// --audit-mod-plugins, which ends the program with its verdict.
std::optional<int> run_mod_plugin_audit(LaunchState& launch);

// Finds game.toml: as named, beside the program, or in a folder above it.
std::optional<int> find_game_config(LaunchState& launch);
