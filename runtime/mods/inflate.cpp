#include "mods/inflate.h"

#include <algorithm>
#include <array>
#include <span>

namespace TessaruneV4 {

namespace {

constexpr int LONGEST_CODE = 15;
constexpr size_t MOST_LENGTH_CODES = 288;
constexpr size_t MOST_DISTANCE_CODES = 32;

class BitReader {
  public:
    BitReader(const uint8_t* data, size_t size) : next_(data), end_(data + size) {}

    // Lowest bit first; 0 once the input is used up.
    uint32_t take(int count) {
        while (held_ < count) {
            if (next_ == end_) {
                failed_ = true;
                return 0;
            }
            bits_ |= uint64_t(*next_++) << held_;
            held_ += 8;
        }
        const uint32_t value = uint32_t(bits_ & ((uint64_t(1) << count) - 1));
        bits_ >>= count;
        held_ -= count;
        return value;
    }

    void skip_to_byte() {
        bits_ >>= held_ % 8;
        held_ -= held_ % 8;
    }

    bool failed() const { return failed_; }

  private:
    const uint8_t* next_;
    const uint8_t* end_;
    uint64_t bits_ = 0;
    int held_ = 0;
    bool failed_ = false;
};

// A canonical code: how many codes there are of each length, and their symbols in order.
struct Huffman {
    std::array<uint16_t, LONGEST_CODE + 1> counts{};
    std::array<uint16_t, MOST_LENGTH_CODES> symbols{};

    // Incomplete sets of lengths are fine, over-subscribed and empty ones are not.
    bool build(std::span<const uint8_t> lengths) {
        counts = {};
        for (const uint8_t length : lengths) {
            counts[length]++;
        }
        if (counts[0] == lengths.size()) {
            return false;
        }
        counts[0] = 0;
        int available = 1;
        std::array<uint16_t, LONGEST_CODE + 2> first{};
        for (int length = 1; length <= LONGEST_CODE; length++) {
            available = 2 * available - counts[size_t(length)];
            if (available < 0) {
                return false;
            }
            first[size_t(length) + 1] = uint16_t(first[size_t(length)] + counts[size_t(length)]);
        }
        for (size_t symbol = 0; symbol < lengths.size(); symbol++) {
            if (lengths[symbol]) {
                symbols[first[lengths[symbol]]++] = uint16_t(symbol);
            }
        }
        return true;
    }

    // -1 when no code matches.
    int decode(BitReader& input) const {
        int code = 0, first = 0, index = 0;
        for (size_t length = 1; length <= LONGEST_CODE; length++) {
            code |= int(input.take(1));
            const int count = counts[length];
            if (code - first < count) {
                return input.failed() ? -1 : symbols[size_t(index + code - first)];
            }
            index += count;
            first = (first + count) << 1;
            code <<= 1;
        }
        return -1;
    }
};

struct Output {
    std::vector<uint8_t>& bytes;
    size_t size;  // that the result must have

    bool put(uint8_t byte) {
        if (bytes.size() == size) {
            return false;
        }
        bytes.push_back(byte);
        return true;
    }

    bool copy(size_t distance, size_t length) {
        if (distance == 0 || distance > bytes.size() || length > size - bytes.size()) {
            return false;
        }
        for (size_t i = 0; i < length; i++) {
            bytes.push_back(bytes[bytes.size() - distance]);  // may overlap itself
        }
        return true;
    }
};

bool copy_stored(BitReader& input, Output& output) {
    input.skip_to_byte();
    const uint32_t length = input.take(16), complement = input.take(16);
    if (input.failed() || length != (~complement & 0xFFFF)) {
        return false;
    }
    for (uint32_t i = 0; i < length; i++) {
        const uint8_t byte = uint8_t(input.take(8));
        if (input.failed() || !output.put(byte)) {
            return false;
        }
    }
    return true;
}

bool copy_coded(BitReader& input, const Huffman& lengths, const Huffman& distances,
                Output& output) {
    static constexpr uint16_t LENGTH_BASE[29] = {3,  4,  5,  6,   7,   8,   9,   10,  11, 13,
                                                 15, 17, 19, 23,  27,  31,  35,  43,  51, 59,
                                                 67, 83, 99, 115, 131, 163, 195, 227, 258};
    static constexpr uint8_t LENGTH_BITS[29] = {0, 0, 0, 0, 0, 0, 0, 0, 1, 1, 1, 1, 2, 2, 2,
                                                2, 3, 3, 3, 3, 4, 4, 4, 4, 5, 5, 5, 5, 0};
    static constexpr uint16_t DISTANCE_BASE[30] = {
        1,   2,   3,   4,   5,   7,    9,    13,   17,   25,   33,   49,   65,    97,    129,
        193, 257, 385, 513, 769, 1025, 1537, 2049, 3073, 4097, 6145, 8193, 12289, 16385, 24577};
    for (;;) {
        const int symbol = lengths.decode(input);
        if (symbol < 0 || symbol > 285) {
            return false;
        }
        if (symbol == 256) {
            return true;
        }
        if (symbol < 256) {
            if (!output.put(uint8_t(symbol))) {
                return false;
            }
            continue;
        }
        const size_t row = size_t(symbol) - 257;
        const size_t length = LENGTH_BASE[row] + input.take(LENGTH_BITS[row]);
        const int code = distances.decode(input);
        if (code < 0 || code > 29) {
            return false;
        }
        const int extra = code < 4 ? 0 : code / 2 - 1;
        const size_t distance = DISTANCE_BASE[code] + input.take(extra);
        if (input.failed() || !output.copy(distance, length)) {
            return false;
        }
    }
}

bool build_fixed(Huffman& lengths, Huffman& distances) {
    std::array<uint8_t, MOST_LENGTH_CODES> bits;
    std::fill(bits.begin(), bits.end(), uint8_t(8));
    std::fill(bits.begin() + 144, bits.begin() + 256, uint8_t(9));
    std::fill(bits.begin() + 256, bits.begin() + 280, uint8_t(7));
    std::array<uint8_t, MOST_DISTANCE_CODES> five;
    five.fill(5);
    return lengths.build(bits) && distances.build(five);
}

// The block brings its own codes, whose lengths are coded in turn.
bool read_codes(BitReader& input, Huffman& lengths, Huffman& distances) {
    static constexpr uint8_t ORDER[19] = {16, 17, 18, 0, 8,  7, 9,  6, 10, 5,
                                          11, 4,  12, 3, 13, 2, 14, 1, 15};
    const size_t length_count = input.take(5) + 257;
    const size_t distance_count = input.take(5) + 1;
    const size_t code_count = input.take(4) + 4;
    std::array<uint8_t, 19> code_bits{};
    for (size_t i = 0; i < code_count; i++) {
        code_bits[ORDER[i]] = uint8_t(input.take(3));
    }
    Huffman codes;
    if (input.failed() || !codes.build(code_bits)) {
        return false;
    }
    std::array<uint8_t, MOST_LENGTH_CODES + MOST_DISTANCE_CODES> bits{};
    const size_t total = length_count + distance_count;
    for (size_t at = 0; at < total;) {
        const int symbol = codes.decode(input);
        if (symbol < 0) {
            return false;
        }
        if (symbol < 16) {
            bits[at++] = uint8_t(symbol);
            continue;
        }
        if (symbol == 16 && at == 0) {
            return false;
        }
        const uint8_t repeated = symbol == 16 ? bits[at - 1] : uint8_t(0);
        const size_t count = symbol == 16   ? 3 + input.take(2)
                             : symbol == 17 ? 3 + input.take(3)
                                            : 11 + input.take(7);
        if (input.failed() || count > total - at) {
            return false;
        }
        std::fill_n(bits.begin() + ptrdiff_t(at), count, repeated);
        at += count;
    }
    const std::span<const uint8_t> all(bits);
    return lengths.build(all.first(length_count)) &&
           distances.build(all.subspan(length_count, distance_count));
}

}  // namespace

bool inflate_deflate(const uint8_t* data, size_t data_size, size_t size,
                     std::vector<uint8_t>& out) {
    out.clear();
    BitReader input(data, data_size);
    Output output{out, size};
    for (bool final = false; !final;) {
        final = input.take(1) != 0;
        const uint32_t type = input.take(2);
        if (input.failed() || type == 3) {
            return false;
        }
        if (type == 0) {
            if (!copy_stored(input, output)) {
                return false;
            }
            continue;
        }
        Huffman lengths, distances;
        if (!(type == 1 ? build_fixed(lengths, distances)
                        : read_codes(input, lengths, distances)) ||
            !copy_coded(input, lengths, distances, output)) {
            return false;
        }
    }
    return out.size() == size;
}

}  // namespace TessaruneV4
