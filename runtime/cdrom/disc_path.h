// Decides which image to mount for the path that a player gave: a track file is replaced by the CUE
// sheet that owns it, and an unusable sheet by a track file. Any thread.
#pragma once

#include <filesystem>
#include <string>

namespace TessaruneV4 {

struct DiscPathResolution {
    std::filesystem::path input;       // what was asked for, absolute
    std::filesystem::path mount;       // the image to open
    std::filesystem::path data;        // the file that holds the data track
    bool via_cue = false;              // `mount` is a usable sheet
    bool track_file_replaced = false;  // ... found through the track file that was given
    bool fell_back = false;            // the given sheet is unusable; `mount` is one of its files
    std::string note;                  // for the player; empty when there is nothing to say
    std::string without_music;  // why the tracks that a sheet describes can't be heard, else empty
};

DiscPathResolution resolve_disc_path(const std::filesystem::path& path);

}  // namespace TessaruneV4
