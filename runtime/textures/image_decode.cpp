#include "textures/image_decode.h"

#include <stb/stb_image.h>
#include <webp/decode.h>
#include <zlib.h>

#include <algorithm>
#include <cstring>
#include <memory>
#include <new>

#include "support/file_reader.h"

namespace {

constexpr uint32_t LARGEST_SIDE = 8192;

bool begins_with(const uint8_t* bytes, size_t size, const char* text, size_t length,
                 size_t offset = 0) {
    return size >= offset + length && std::memcmp(bytes + offset, text, length) == 0;
}

// Null on success, else what is wrong.
const char* read_header(const uint8_t* bytes, size_t size, TextureImageProbe* probe) {
    const bool png = begins_with(bytes, size, "\x89PNG\r\n\x1A\n", 8);
    if (png || begins_with(bytes, size, "\xFF\xD8", 2)) {
        int width, height;
        if (!stbi_info_from_memory(bytes, int(size), &width, &height, nullptr)) {
            return png ? "malformed PNG texture image header"
                       : "malformed JPEG texture image header";
        }
        *probe = {uint32_t(width), uint32_t(height),
                  png ? TextureImageProbe::PNG : TextureImageProbe::JPEG};
        return nullptr;
    }
    if (begins_with(bytes, size, "RIFF", 4) && begins_with(bytes, size, "WEBP", 4, 8)) {
        WebPBitstreamFeatures features;
        if (WebPGetFeatures(bytes, size, &features) != VP8_STATUS_OK) {
            return "malformed WebP texture image header";
        }
        if (features.has_animation) {
            return "animated WebP texture images are unsupported";
        }
        *probe = {uint32_t(features.width), uint32_t(features.height), TextureImageProbe::WEBP};
        return nullptr;
    }
    return "texture image must be PNG, JPEG, or WebP";
}

const char* check(const uint8_t* bytes, size_t size, uint64_t budget, TextureImageProbe* probe) {
    if (!bytes || size == 0) {
        return "texture image is empty";
    }
    if (size > LARGEST_ENCODED_IMAGE) {
        return "texture image exceeds 64 MiB encoded limit";
    }
    if (const char* wrong = read_header(bytes, size, probe)) {
        return wrong;
    }
    if (probe->width - 1 >= LARGEST_SIDE || probe->height - 1 >= LARGEST_SIDE) {
        return "texture image dimensions exceed 8192 pixels per side";
    }
    const uint64_t decoded = uint64_t(probe->width) * probe->height * 4;
    if (decoded > LARGEST_DECODED_IMAGE || decoded > budget) {
        return "texture image exceeds decoded RGBA budget (maximum 64 MiB)";
    }
    return nullptr;
}

// Whether the rows of a PNG unpack to no more than `most` bytes. A small picture can hide gigabytes
// behind its rows, and stb_image would unpack them all.
bool rows_fit(const uint8_t* bytes, size_t size, uint64_t most) {
    constexpr uint64_t BEST_PACKING = 1032, HARMLESS = 64 << 20;
    if (size * BEST_PACKING <= HARMLESS) {
        return true;
    }
    z_stream stream = {};
    if (inflateInit2(&stream, -MAX_WBITS) != Z_OK) {
        return false;
    }
    const std::unique_ptr<z_stream, decltype(&inflateEnd)> end(&stream, inflateEnd);
    uint8_t rows[32768];
    uint64_t unpacked = 0;
    size_t header = 2;  // of the packed data, before its first block
    for (size_t chunk = 8, length; size - chunk >= 12; chunk += length + 12) {
        const uint8_t* b = bytes + chunk;
        length = size_t(b[0]) << 24 | size_t(b[1]) << 16 | size_t(b[2]) << 8 | b[3];
        if (length > size - chunk - 12) {
            break;
        }
        if (std::memcmp(b + 4, "IDAT", 4) != 0) {
            continue;
        }
        const size_t skipped = std::min(header, length);
        header -= skipped;
        stream.next_in = const_cast<uint8_t*>(b + 8 + skipped);
        stream.avail_in = uInt(length - skipped);
        do {
            stream.next_out = rows;
            stream.avail_out = sizeof rows;
            const int result = inflate(&stream, Z_NO_FLUSH);
            unpacked += sizeof rows - stream.avail_out;
            if (result == Z_STREAM_END) {
                return unpacked <= most;
            }
            if (unpacked > most || (result != Z_OK && result != Z_BUF_ERROR)) {
                return false;
            }
        } while (stream.avail_out == 0 || stream.avail_in > 0);
    }
    return true;
}

const char* decode(const uint8_t* bytes, size_t size, const TextureImageProbe& probe,
                   std::vector<uint8_t>* rgba) {
    const size_t decoded = size_t(probe.width) * probe.height * 4;
    if (probe.format == TextureImageProbe::WEBP) {
        rgba->resize(decoded);
        return WebPDecodeRGBAInto(bytes, size, rgba->data(), decoded, int(probe.width * 4))
                   ? nullptr
                   : "malformed WebP texture image payload";
    }
    // Interlaced pictures of 16 bits a channel need the most.
    if (probe.format == TextureImageProbe::PNG &&
        !rows_fit(bytes, size, 2 * decoded + 4 * probe.height + 64)) {
        return "malformed PNG/JPEG texture image payload";
    }
    int width, height;
    const std::unique_ptr<stbi_uc, decltype(&stbi_image_free)> pixels(
        stbi_load_from_memory(bytes, int(size), &width, &height, nullptr, STBI_rgb_alpha),
        stbi_image_free);
    if (!pixels) {
        return "malformed PNG/JPEG texture image payload";
    }
    if (uint32_t(width) != probe.width || uint32_t(height) != probe.height) {
        return "texture dimensions changed during decode";
    }
    rgba->assign(pixels.get(), pixels.get() + decoded);
    return nullptr;
}

}  // namespace

bool texture_image_probe(const uint8_t* bytes, size_t size, uint64_t budget,
                         TextureImageProbe* probe, std::string* message) {
    TextureImageProbe found = {};
    const char* wrong = check(bytes, size, budget, &found);
    *probe = wrong ? TextureImageProbe{} : found;
    *message = wrong ? wrong : "";
    return !wrong;
}

bool texture_image_decode(const uint8_t* bytes, size_t size, uint64_t budget,
                          DecodedTextureImage* image, std::string* message) {
    *image = {};
    TextureImageProbe probe;
    if (!texture_image_probe(bytes, size, budget, &probe, message)) {
        return false;
    }
    const char* wrong;
    try {
        wrong = decode(bytes, size, probe, &image->rgba);
    } catch (const std::bad_alloc&) {
        wrong = "texture image allocation failed";
    }
    if (wrong) {
        *image = {};
        *message = wrong;
        return false;
    }
    image->width = probe.width;
    image->height = probe.height;
    return true;
}

std::vector<uint8_t> read_encoded_image(const std::filesystem::path& path) {
    const FileReader file(path);
    if (file.size() == 0 || file.size() > LARGEST_ENCODED_IMAGE) {
        return {};
    }
    std::vector<uint8_t> bytes(file.size());
    if (!file.read_at(0, bytes.data(), bytes.size())) {
        bytes.clear();
    }
    return bytes;
}

bool texture_image_probe_file(const std::filesystem::path& path, TextureImageProbe* probe) {
    constexpr uint64_t USUAL_HEADER = 16384;
    const FileReader file(path);
    std::string message;
    std::vector<uint8_t> start(std::min(file.size(), USUAL_HEADER));
    if (!file.read_at(0, start.data(), start.size())) {
        return false;
    }
    if (texture_image_probe(start.data(), start.size(), LARGEST_DECODED_IMAGE, probe, &message)) {
        return true;
    }
    const std::vector<uint8_t> bytes = read_encoded_image(path);
    return texture_image_probe(bytes.data(), bytes.size(), LARGEST_DECODED_IMAGE, probe, &message);
}
