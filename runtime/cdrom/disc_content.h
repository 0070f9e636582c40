// What is on a disc, byte for byte, and whether it is the original that the game demands. Start-up,
// the launcher's disc check and mods ask. Any thread.
#pragma once

#include <filesystem>
#include <string>
#include <vector>

namespace TessaruneV4 {

// SHA-256 digests and track layouts that the game's configuration demands; both empty: any disc.
struct RequiredDisc {
    std::vector<std::string> content_sha256;
    std::vector<std::string> layout_fingerprints;
};

// The process's own demands, filled from game.toml.
RequiredDisc& required_disc();

// False with the reason. `message` may be null. Reads the whole image when digests are demanded.
bool required_disc_content_matches(const std::filesystem::path& disc, const RequiredDisc& required,
                                   std::string* message);
bool required_original_disc_matches(const std::filesystem::path& disc, std::string* message);

// SHA-256 of what is on the disc, the same for a CUE sheet and its data file. An unchanged file is
// read only once. An empty path gives an empty digest.
bool disc_content_sha256(const std::filesystem::path& disc, std::string* digest,
                         std::string* error);

// What is known about discs outlives the program in this file.
void keep_disc_digests(const std::filesystem::path& file);

}  // namespace TessaruneV4
