// Writes PNG pictures: screenshots, thumbnails, VRAM dumps. Any thread.
#pragma once

#include <cstdint>
#include <filesystem>
#include <string>
#include <vector>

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
