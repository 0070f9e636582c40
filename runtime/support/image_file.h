// Pictures from files of the usual formats (PNG, JPEG, BMP, TGA). Any thread.
#pragma once

#include <cstdint>
#include <filesystem>
#include <string>
#include <vector>

struct ImageFile {
    int width = 0, height = 0;
    std::vector<uint8_t> rgba;  // four bytes a pixel, rows from the top

    explicit operator bool() const { return !rgba.empty(); }
};

// False as a picture, with `error` (may be null) set, when it cannot be read or has more pixels
// than the caller wants: a small file can hold a huge picture.
ImageFile read_image(const std::filesystem::path& path, std::string* error,
                     uint64_t most_pixels = UINT64_MAX);
