#include "support/png.h"

#include <zlib.h>

#include <cstring>

#include "support/assertions.h"
#include "support/checksums.h"
#include "support/replace_file.h"

namespace {

void put_be32(std::vector<uint8_t>& out, uint32_t value) {
    for (int shift = 24; shift >= 0; shift -= 8) {
        out.push_back(uint8_t(value >> shift));
    }
}

void put_chunk(std::vector<uint8_t>& out, const char* type, const std::vector<uint8_t>& data) {
    put_be32(out, uint32_t(data.size()));
    size_t checked = out.size();
    out.insert(out.end(), type, type + 4);
    out.insert(out.end(), data.begin(), data.end());
    put_be32(out, crc32_compute(out.data() + checked, out.size() - checked));
}

}  // namespace

std::vector<uint8_t> encode_png(const uint8_t* pixels, uint32_t width, uint32_t height,
                                uint32_t channels, PngPacking packing) {
    const size_t row_bytes = size_t(width) * channels;
    std::vector<uint8_t> rows((row_bytes + 1) * height);  // each begins with its filter: 0, none
    for (uint32_t y = 0; y < height; y++) {
        std::memcpy(rows.data() + (row_bytes + 1) * y + 1, pixels + row_bytes * y, row_bytes);
    }
    uLongf packed_size = compressBound(uLong(rows.size()));
    std::vector<uint8_t> packed(packed_size);
    compress2(packed.data(), &packed_size, rows.data(), uLong(rows.size()), int(packing));
    packed.resize(packed_size);

    enum : uint8_t { BITS = 8, RGB = 2, RGBA = 6 };
    std::vector<uint8_t> header;
    put_be32(header, width);
    put_be32(header, height);
    header.insert(header.end(), {BITS, channels == 4 ? RGBA : RGB, 0, 0, 0});

    std::vector<uint8_t> png = {0x89, 'P', 'N', 'G', '\r', '\n', 0x1A, '\n'};
    put_chunk(png, "IHDR", header);
    put_chunk(png, "IDAT", packed);
    put_chunk(png, "IEND", {});
    return png;
}

bool write_png(const std::filesystem::path& path, const uint8_t* pixels, uint32_t width,
               uint32_t height, uint32_t channels, std::string* error) {
    ASSERT_DOOR(pixels && width > 0 && height > 0 && (channels == 3 || channels == 4));
    std::vector<uint8_t> png = encode_png(pixels, width, height, channels);
    return replace_file(path, png.data(), png.size(), error);
}

bool write_png_argb(const std::filesystem::path& path, const uint32_t* pixels, uint32_t width,
                    uint32_t height, std::string* error) {
    std::vector<uint8_t> rgb;
    rgb.reserve(size_t(width) * height * 3);
    for (size_t i = 0; i < size_t(width) * height; i++) {
        rgb.insert(rgb.end(),
                   {uint8_t(pixels[i] >> 16), uint8_t(pixels[i] >> 8), uint8_t(pixels[i])});
    }
    return write_png(path, rgb.data(), width, height, 3, error);
}
