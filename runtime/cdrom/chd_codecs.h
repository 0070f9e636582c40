// Decompressors of the hunks of a CHD that holds a CD. A hunk is a row of frames: 2352 bytes of
// sector and 96 of subcode each. Used by `ChdFile` alone.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>

constexpr size_t CHD_FRAME_BYTES = 2352 + 96;

class ChdCodec {
  public:
    virtual ~ChdCodec() = default;

    // Fills `hunk`, a whole number of frames. False when the data is damaged.
    virtual bool decompress(std::span<const uint8_t> data, std::span<uint8_t> hunk) = 0;
};

// The codec of a four-letter code such as "cdlz"; null for an unknown one.
std::unique_ptr<ChdCodec> make_chd_codec(uint32_t code);
