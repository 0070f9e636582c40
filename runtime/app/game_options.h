// Options that a game keeps only in its RAM survive the end of the program: game_options.toml names
// them, their values go into a small file at exit and back to the game when it initialises them.
// Main thread.
#pragma once

#include <cstddef>
#include <cstdint>
#include <filesystem>
#include <string>
#include <vector>

namespace TessaruneV4 {

struct GameOption {
    std::string name;
    uint32_t addr = 0;           // guest address
    int32_t size = 1;            // 1 or 2 bytes
    uint32_t init_store_pc = 0;  // where the game stores the first value
    int64_t min = INT32_MIN;
    int64_t max = INT32_MAX;
};

using GameOptions = std::vector<GameOption>;

// A missing file has no options; throws for one that cannot be used.
GameOptions load_game_options(const std::filesystem::path& path);

}  // namespace TessaruneV4

// Arms the options, 32 at most, with the values in the file. Returns how many.
int game_options_configure(const std::filesystem::path& values_file,
                           const TessaruneV4::GameOptions& options);

// The game's initialising store to an option: the value to store instead.
uint32_t psx_game_option_store(uint32_t address, uint32_t value);

void game_options_save_now(void);  // at the end of the process

// The module as JSON; returns its length.
int game_options_debug_json(char* text, size_t size);
