// Media that a mod borrows from: another game's disc, a cartridge, any file. Whatever form the
// player's copy has, it comes out as the same bytes, and its fingerprint proves that they are the
// right ones. Any thread.
#pragma once

#include <cstdint>
#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

#include "mods/shared_bytes.h"

namespace TessaruneV4 {

// `kind` decides what comes out:
//   file       the file
//   n64-rom    the cartridge in big-endian order
//   psx-disc   2048 bytes of user data for each sector of the data track
//   psx-mode2  2336 bytes for each of them: subheader, data and error correction
// `size` and `sha256` are those of the result. Nothing comes out on failure.
bool load_mod_media(const std::filesystem::path& path, const std::string& kind, uint64_t size,
                    const std::string& sha256, SharedBytes* bytes, std::string* error);

// Files inside a psx-mode2 donor. Does not own the bytes.
struct ModMode2Disc {
    const uint8_t* data = nullptr;
    size_t size = 0;

    // Paths with either slash, without regard to case. False: no such file, or a damaged volume.
    bool find(std::string_view path, uint32_t* sector, uint32_t* file_size) const;
    bool read(std::string_view path, std::vector<uint8_t>* bytes) const;  // at most 16 MiB
};

}  // namespace TessaruneV4
