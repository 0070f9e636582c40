// CRC-32 (as in zlib and PNG), SHA-256, SHA-1 and a quick hash for everybody: fingerprints of
// memory, discs and files. No state between calls; any thread.
#pragma once

#include <cstdint>
#include <filesystem>
#include <string>

// The running register is inverted neither on entry nor on exit: begin with 0xFFFFFFFF, pass each
// result on, and complement the last one for the standard CRC-32.
uint32_t crc32_update(uint32_t crc, const void* data, uint64_t size);

// The quick one, for telling contents apart: FNV-1a with 64 bits, from a beginning of its own. It
// takes whole words as well as bytes.
constexpr uint64_t FNV_START = 0x14650FB0739D0383;
constexpr uint64_t fnv_add(uint64_t hash, uint64_t value) {
    return (hash ^ value) * 0x100000001B3;
}
inline uint64_t fnv_bytes(const void* data, uint64_t size, uint64_t hash = FNV_START) {
    for (uint64_t i = 0; i < size; ++i) {
        hash = fnv_add(hash, static_cast<const uint8_t*>(data)[i]);
    }
    return hash;
}

// The same with 32 bits and the usual beginning. Some of these are in files and in folders' names.
struct Fnv32 {
    uint32_t value = 0x811C9DC5;

    void add(uint32_t word) { value = (value ^ word) * 16777619; }
    void bytes(const void* data, uint64_t size) {
        for (uint64_t i = 0; i < size; ++i) {
            add(static_cast<const uint8_t*>(data)[i]);
        }
    }
};

// The standard CRC-32 of one buffer; 0 for an empty one.
uint32_t crc32_compute(const void* data, uint64_t size);

enum { PSX_SHA256_BYTES = 32 };

struct PsxSha256 {
    alignas(8) uint8_t state[112];
};

void psx_sha256_init(PsxSha256* context);
void psx_sha256_update(PsxSha256* context, const void* data, uint64_t size);

// Writes the digest; the context is spent afterwards.
void psx_sha256_final(PsxSha256* context, uint8_t digest[PSX_SHA256_BYTES]);

void psx_sha256_compute(const void* data, uint64_t size, uint8_t digest[PSX_SHA256_BYTES]);

// 0 with the digest written; 1 when the file cannot be opened, 2 when reading fails.
int psx_sha256_file(const std::filesystem::path& path, uint8_t digest[PSX_SHA256_BYTES]);

// 64 lower-case hexadecimal digits: of a digest, of one buffer, and of all that a context was
// given, which is spent afterwards.
std::string psx_sha256_text(const uint8_t digest[PSX_SHA256_BYTES]);
std::string psx_sha256_text(const void* data, uint64_t size);
std::string psx_sha256_text(PsxSha256* context);

// SHA-1 of one buffer as 40 lower-case digits: catalogues of games list it.
std::string psx_sha1_text(const void* data, uint64_t size);
