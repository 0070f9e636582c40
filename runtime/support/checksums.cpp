#include "support/checksums.h"

#include <openssl/evp.h>
#include <zlib.h>

#include <algorithm>
#include <bit>
#include <cstring>
#include <fstream>
#include <memory>
#include <vector>

// --- CRC-32 -----------------------------------------------------------------------------------

// zlib inverts the register on entry and on exit.
uint32_t crc32_update(uint32_t crc, const void* data, uint64_t size) {
    return size == 0 ? crc : ~uint32_t(crc32_z(~crc, static_cast<const Bytef*>(data), size));
}

uint32_t crc32_compute(const void* data, uint64_t size) {
    return ~crc32_update(0xFFFFFFFFu, data, size);
}

// --- SHA-256 (FIPS 180-4) ---------------------------------------------------------------------

namespace {

constexpr uint32_t K[64] = {
    0x428A2F98, 0x71374491, 0xB5C0FBCF, 0xE9B5DBA5, 0x3956C25B, 0x59F111F1, 0x923F82A4, 0xAB1C5ED5,
    0xD807AA98, 0x12835B01, 0x243185BE, 0x550C7DC3, 0x72BE5D74, 0x80DEB1FE, 0x9BDC06A7, 0xC19BF174,
    0xE49B69C1, 0xEFBE4786, 0x0FC19DC6, 0x240CA1CC, 0x2DE92C6F, 0x4A7484AA, 0x5CB0A9DC, 0x76F988DA,
    0x983E5152, 0xA831C66D, 0xB00327C8, 0xBF597FC7, 0xC6E00BF3, 0xD5A79147, 0x06CA6351, 0x14292967,
    0x27B70A85, 0x2E1B2138, 0x4D2C6DFC, 0x53380D13, 0x650A7354, 0x766A0ABB, 0x81C2C92E, 0x92722C85,
    0xA2BFE8A1, 0xA81A664B, 0xC24B8B70, 0xC76C51A3, 0xD192E819, 0xD6990624, 0xF40E3585, 0x106AA070,
    0x19A4C116, 0x1E376C08, 0x2748774C, 0x34B0BCB5, 0x391C0CB3, 0x4ED8AA4A, 0x5B9CCA4F, 0x682E6FF3,
    0x748F82EE, 0x78A5636F, 0x84C87814, 0x8CC70208, 0x90BEFFFA, 0xA4506CEB, 0xBEF9A3F7, 0xC67178F2};

uint32_t read_big_endian(const uint8_t* bytes) {
    return uint32_t(bytes[0]) << 24 | uint32_t(bytes[1]) << 16 | uint32_t(bytes[2]) << 8 | bytes[3];
}

void write_big_endian(uint8_t* bytes, uint64_t value, int count) {
    for (int i = 0; i < count; i++) {
        bytes[i] = uint8_t(value >> (8 * (count - 1 - i)));
    }
}

void compress(uint32_t state[8], const uint8_t* block) {
    uint32_t w[64];
    for (int i = 0; i < 16; i++) {
        w[i] = read_big_endian(block + 4 * i);
    }
    for (int i = 16; i < 64; i++) {
        const uint32_t s0 = std::rotr(w[i - 15], 7) ^ std::rotr(w[i - 15], 18) ^ (w[i - 15] >> 3);
        const uint32_t s1 = std::rotr(w[i - 2], 17) ^ std::rotr(w[i - 2], 19) ^ (w[i - 2] >> 10);
        w[i] = w[i - 16] + s0 + w[i - 7] + s1;
    }
    uint32_t a = state[0], b = state[1], c = state[2], d = state[3];
    uint32_t e = state[4], f = state[5], g = state[6], h = state[7];
    for (int i = 0; i < 64; i++) {
        const uint32_t sum1 = std::rotr(e, 6) ^ std::rotr(e, 11) ^ std::rotr(e, 25);
        const uint32_t choice = (e & f) ^ (~e & g);
        const uint32_t t1 = h + sum1 + choice + K[i] + w[i];
        const uint32_t sum0 = std::rotr(a, 2) ^ std::rotr(a, 13) ^ std::rotr(a, 22);
        const uint32_t majority = (a & b) ^ (a & c) ^ (b & c);
        h = g, g = f, f = e, e = d + t1;
        d = c, c = b, b = a, a = t1 + sum0 + majority;
    }
    const uint32_t add[8] = {a, b, c, d, e, f, g, h};
    for (int i = 0; i < 8; i++) {
        state[i] += add[i];
    }
}

}  // namespace

void psx_sha256_init(PsxSha256* context) {
    static constexpr uint32_t INITIAL[8] = {0x6A09E667, 0xBB67AE85, 0x3C6EF372, 0xA54FF53A,
                                            0x510E527F, 0x9B05688C, 0x1F83D9AB, 0x5BE0CD19};
    std::copy(std::begin(INITIAL), std::end(INITIAL), context->state);
    context->total = 0;
    context->buffered = 0;
}

void psx_sha256_update(PsxSha256* context, const void* data, uint64_t size) {
    if (size == 0) {
        return;
    }
    const uint8_t* bytes = static_cast<const uint8_t*>(data);
    context->total += size;
    if (context->buffered != 0) {
        const uint64_t taken = std::min<uint64_t>(64 - context->buffered, size);
        std::memcpy(context->block + context->buffered, bytes, taken);
        context->buffered += taken;
        bytes += taken;
        size -= taken;
        if (context->buffered < 64) {
            return;
        }
        compress(context->state, context->block);
        context->buffered = 0;
    }
    for (; size >= 64; size -= 64, bytes += 64) {
        compress(context->state, bytes);
    }
    std::memcpy(context->block, bytes, size);
    context->buffered = size;
}

void psx_sha256_final(PsxSha256* context, uint8_t digest[PSX_SHA256_BYTES]) {
    uint8_t tail[128] = {};
    std::memcpy(tail, context->block, context->buffered);
    tail[context->buffered] = 0x80;
    const size_t tail_size = context->buffered < 56 ? 64 : 128;
    write_big_endian(tail + tail_size - 8, context->total * 8, 8);
    for (size_t at = 0; at < tail_size; at += 64) {
        compress(context->state, tail + at);
    }
    for (int i = 0; i < 8; i++) {
        write_big_endian(digest + 4 * i, context->state[i], 4);
    }
}

void psx_sha256_compute(const void* data, uint64_t size, uint8_t digest[PSX_SHA256_BYTES]) {
    // The library is several times faster, but takes longer to get going.
    constexpr uint64_t WORTH_THE_LIBRARY = 16384;
    if (size >= WORTH_THE_LIBRARY &&
        EVP_Digest(data, size, digest, nullptr, EVP_sha256(), nullptr) == 1) {
        return;
    }
    PsxSha256 context;
    psx_sha256_init(&context);
    psx_sha256_update(&context, data, size);
    psx_sha256_final(&context, digest);
}

// --- Files: the library's digest where it works, else our own ------------------------------------

namespace {

constexpr size_t CHUNK_BYTES = 1 << 20;

// Feeds the whole stream to `feed`; false when reading or feeding fails.
template <typename Feed>
bool feed_stream(std::ifstream& stream, std::vector<char>& chunk, Feed feed) {
    while (stream) {
        stream.read(chunk.data(), std::streamsize(chunk.size()));
        const std::streamsize count = stream.gcount();
        if (count > 0 && !feed(chunk.data(), size_t(count))) {
            return false;
        }
    }
    return stream.eof() && !stream.bad();
}

}  // namespace

int psx_sha256_file(const std::filesystem::path& path, uint8_t digest[PSX_SHA256_BYTES]) {
    std::vector<char> stream_buffer(CHUNK_BYTES);
    std::ifstream stream;
    stream.rdbuf()->pubsetbuf(stream_buffer.data(), std::streamsize(stream_buffer.size()));
    stream.open(path, std::ios::binary);
    if (!stream) {
        return 1;
    }
    std::vector<char> chunk(CHUNK_BYTES);

    const std::unique_ptr<EVP_MD_CTX, decltype(&EVP_MD_CTX_free)> evp(EVP_MD_CTX_new(),
                                                                      EVP_MD_CTX_free);
    if (evp && EVP_DigestInit_ex(evp.get(), EVP_sha256(), nullptr) == 1 &&
        feed_stream(stream, chunk, [&](const char* data, size_t size) {
            return EVP_DigestUpdate(evp.get(), data, size) == 1;
        })) {
        uint8_t result[EVP_MAX_MD_SIZE];
        unsigned length = 0;
        if (EVP_DigestFinal_ex(evp.get(), result, &length) == 1 && length == PSX_SHA256_BYTES) {
            std::memcpy(digest, result, PSX_SHA256_BYTES);
            return 0;
        }
    }

    if (stream.bad()) {
        return 2;
    }
    stream.clear();
    stream.seekg(0);
    PsxSha256 own;
    psx_sha256_init(&own);
    if (!stream || !feed_stream(stream, chunk, [&](const char* data, size_t size) {
            psx_sha256_update(&own, data, size);
            return true;
        })) {
        return 2;
    }
    psx_sha256_final(&own, digest);
    return 0;
}

namespace {

std::string hexadecimal(const uint8_t* bytes, size_t size) {
    static constexpr char DIGITS[] = "0123456789abcdef";
    std::string text;
    for (size_t i = 0; i < size; i++) {
        text += DIGITS[bytes[i] >> 4];
        text += DIGITS[bytes[i] & 15];
    }
    return text;
}

}  // namespace

std::string psx_sha256_text(const uint8_t digest[PSX_SHA256_BYTES]) {
    return hexadecimal(digest, PSX_SHA256_BYTES);
}

std::string psx_sha1_text(const void* data, uint64_t size) {
    uint8_t digest[EVP_MAX_MD_SIZE];
    unsigned length = 0;
    EVP_Digest(data, size_t(size), digest, &length, EVP_sha1(), nullptr);
    return hexadecimal(digest, length);
}
