// Pictures in files: reading the usual formats (PNG, JPEG, BMP, TGA), and writing PNG for
// screenshots, thumbnails and VRAM dumps. Any thread.
#pragma once

#include <cstdint>
#include <cstdlib>
#include <filesystem>
#include <memory>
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

// The same from memory, as stb_image returns it. Damaged files get no more memory than their
// picture needs. Null when it cannot be read.
using ImagePixels = std::unique_ptr<uint8_t, decltype(&std::free)>;
bool read_image_size(const uint8_t* bytes, size_t size, int* width, int* height);
ImagePixels decode_image(const uint8_t* bytes, size_t size, int* width, int* height);

// ---- Writing ------------------------------------------------------------------------------------

enum class PngPacking { STORED = 0, FAST = 1 };

// `pixels` holds height rows of width pixels without gaps; 3 channels are RGB, 4 are RGBA.
std::vector<uint8_t> encode_png(const uint8_t* pixels, uint32_t width, uint32_t height,
                                uint32_t channels, PngPacking packing = PngPacking::FAST);

// False with `error` (may be null) set when the file could not be replaced.
bool write_png(const std::filesystem::path& path, const uint8_t* pixels, uint32_t width,
               uint32_t height, uint32_t channels, std::string* error = nullptr);

// The same for 0xAARRGGBB words, whose alpha counts for nothing.
bool write_png_argb(const std::filesystem::path& path, const uint32_t* pixels, uint32_t width,
                    uint32_t height, std::string* error = nullptr);
