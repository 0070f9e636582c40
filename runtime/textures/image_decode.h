// Replacement images as pack authors save them (PNG, JPEG, WebP), turned into pixels. The size is
// read from the header and checked before any pixel is allocated. Any thread.
#pragma once

#include <cstddef>
#include <cstdint>
#include <filesystem>
#include <string>
#include <vector>

constexpr uint64_t LARGEST_ENCODED_IMAGE = 64 << 20;  // bytes
constexpr uint64_t LARGEST_DECODED_IMAGE = 64 << 20;  // bytes of RGBA

struct TextureImageProbe {
    enum Format : uint32_t { PNG = 0, JPEG = 1, WEBP = 2 };
    uint32_t width, height;
    uint32_t format;
};

struct DecodedTextureImage {
    uint32_t width = 0, height = 0;
    std::vector<uint8_t> rgba;  // rows from the top, without gaps
};

// `budget` is the most bytes of RGBA that the caller takes. False with `message` set on failure.
bool texture_image_probe(const uint8_t* bytes, size_t size, uint64_t budget,
                         TextureImageProbe* probe, std::string* message);
bool texture_image_decode(const uint8_t* bytes, size_t size, uint64_t budget,
                          DecodedTextureImage* image, std::string* message);

// Reads no more of the file than it takes to know the size.
bool texture_image_probe_file(const std::filesystem::path& path, TextureImageProbe* probe);

// The whole file; empty when it cannot be read, has nothing in it or is larger than an encoded
// image may be.
std::vector<uint8_t> read_encoded_image(const std::filesystem::path& path);
