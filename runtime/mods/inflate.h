// DEFLATE for archives from anywhere: the size of the result is known beforehand, and nothing that
// the stream says can write or read beyond it. No state; any thread.
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

namespace TessaruneV4 {

// False unless the stream is sound and gives exactly `size` bytes.
bool inflate_deflate(const uint8_t* data, size_t data_size, size_t size, std::vector<uint8_t>& out);

}  // namespace TessaruneV4
