// What the game's panel shares with the first-run setup. Window thread.
#pragma once

#include <filesystem>
#include <string_view>
#include <vector>

#include "launcher/model.h"

// What the check says about the chosen disc, and which disc of a set is played.
void draw_verdict_block(LauncherModel& m);

// When the window closes: the textures of the covers.
void free_cover_gallery();

// ---- Cover art ----
//
// The pictures of a game's box, from the folder named after the disc's serial. Any thread.

namespace launcher_artwork {

// The folder "artwork" in the folder that `base` names.
std::filesystem::path root(const std::filesystem::path& base);

// Empty for a serial that could lead out of the root.
std::filesystem::path folder(const std::filesystem::path& root, std::string_view serial);

// The front of the box comes first, then the back, the disc and the rest.
int rank(const std::filesystem::path& picture);

std::vector<std::filesystem::path> scan(const std::filesystem::path& root, std::string_view serial);

}  // namespace launcher_artwork
