// The pictures of a game's box, from the folder named after the disc's serial. Any thread.
#pragma once

#include <filesystem>
#include <string_view>
#include <vector>

namespace launcher_artwork {

// The folder "artwork" in the folder that `base` names.
std::filesystem::path root(const std::filesystem::path& base);

// Empty for a serial that could lead out of the root.
std::filesystem::path folder(const std::filesystem::path& root, std::string_view serial);

// The front of the box comes first, then the back, the disc and the rest.
int rank(const std::filesystem::path& picture);

std::vector<std::filesystem::path> scan(const std::filesystem::path& root, std::string_view serial);

}  // namespace launcher_artwork
