// CUE sheets: which files hold a disc, and where its tracks lie in them. Any thread.
#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace TessaruneV4 {

struct CueFileRef {
    std::string name;            // as the sheet spells it, in UTF-8
    std::filesystem::path path;  // the file it means, beside the sheet
    bool binary = false;
    bool present = false;
};

// Positions are sectors from the start of the track's file, lengths are sectors.
struct CueTrackRef {
    int number = 0;
    bool audio = false;
    size_t file = 0;
    uint32_t index01 = 0;
    uint32_t index00 = 0;
    bool has_index00 = false;
    bool gap_in_file_before = false;  // index00 counts from the start of that file
    uint32_t pregap = 0;              // silence before the track that no file holds
    uint32_t postgap = 0;             // ... and after it
    uint32_t sector_bytes = 0;        // 2048, 2336 or 2352; 0 when the sheet does not tell

    // Where the track's own sectors begin in its file.
    uint32_t data_start() const { return has_index00 ? index00 : index01; }
};

struct CueSheet {
    bool read = false;
    bool times_valid = true;  // false when a position is none, such as 00:75:00
    std::vector<CueFileRef> files;
    std::vector<CueTrackRef> tracks;

    bool usable() const;  // can be mounted: read, and every file is binary and there
    bool has_non_binary_file() const;
    size_t data_file_index() const;  // the file of the first data track; 0 when there is none
};

CueSheet parse_cue_sheet(const std::filesystem::path& path);

// The first entry of the folder that `wanted` accepts, in the folder's own order.
template <typename Predicate>
std::optional<std::filesystem::path> find_in_folder(const std::filesystem::path& folder,
                                                    Predicate wanted) {
    std::error_code error;
    for (std::filesystem::directory_iterator entry(folder, error), end; !error && entry != end;
         entry.increment(error)) {
        if (wanted(entry->path())) {
            return entry->path();
        }
    }
    return std::nullopt;
}

// The file that a sheet in `folder` means by `name`: either slash, any case.
std::filesystem::path resolve_cue_relative_file(const std::filesystem::path& folder,
                                                const std::string& name);

// `extension` comes with its dot.
bool path_has_extension_ci(const std::filesystem::path& path, std::string_view extension);

}  // namespace TessaruneV4
