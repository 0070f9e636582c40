// What a resident pack is made of, and its file in the cache. Equal bytes are stored once. For the
// files of this folder only.
//
// The file, little-endian: a header of 64 bytes, the tables of files, derived data and blobs, the
// SHA-256 of all that, and the blobs themselves, each at a multiple of 16.
#pragma once

#include <array>
#include <cstdint>
#include <filesystem>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "mods/resident_pack.h"

using ResidentDigest = std::array<uint8_t, 32>;

struct PSXResidentPack {
    struct Blob {
        uint64_t offset;  // in the data area
        uint32_t size;
        ResidentDigest sha256;
    };
    struct File {
        uint32_t lba;
        uint32_t size;
        uint32_t padded_size;  // whole sectors
        uint32_t stock;        // the original's bytes
        uint32_t blob;
    };
    struct Derived {
        uint32_t file;
        uint32_t kind;
        std::array<uint32_t, 4> meta;
        uint32_t blob;
    };

    std::vector<uint8_t> bytes;                      // the data area, when it came from a file
    std::vector<std::vector<uint8_t>> blob_buffers;  // one for each blob, when it was just made
    std::vector<File> files;                         // in the order of the request
    std::vector<Derived> derived;
    std::vector<Blob> blobs;
    std::vector<uint32_t> lba_index;  // files by their first sector
    uint32_t modified = 0;            // files that are not stock

    const uint8_t* data(uint32_t blob) const;
    uint64_t data_size() const;  // of the data area
    void index_files();
};

struct PSXResidentSink {
    PSXResidentPack* pack = nullptr;
    std::map<ResidentDigest, uint32_t> by_digest;
    uint32_t file_count = 0;
    std::string error;  // of the last psx_resident_emit that failed

    // The blob with these bytes. Throws when the pack gets too large.
    uint32_t add_blob(std::vector<uint8_t> bytes, const ResidentDigest& digest);
};

ResidentDigest resident_digest(const void* data, uint64_t size);

bool write_pack_file(const std::filesystem::path& path, const PSXResidentPack& pack,
                     const ResidentDigest& key, std::string* error);

// Null for anything but an undamaged pack with this key and number of files.
std::unique_ptr<PSXResidentPack> read_pack_file(const std::filesystem::path& path,
                                                const ResidentDigest& key, uint32_t file_count);
