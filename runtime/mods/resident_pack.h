// Packs of resident files: whole files of the disc, as mods see it, kept in memory together with
// what a plugin made of them, so that the plugin can answer the game's reads at once. A pack is
// made once for each plan and then found again in the player's cache. Emulation thread only.
#pragma once

#include <stdint.h>

typedef struct PSXResidentPack PSXResidentPack;
typedef struct PSXResidentSink PSXResidentSink;  // a pack while it is being made

typedef struct PSXResidentFileSpec {
    const char* path;        // ISO 9660
    uint32_t expected_size;  // that the digest is for; 0: any
    const char* sha256;      // of the original's whole sectors, in lower case; null: not known
} PSXResidentFileSpec;

// Makes more of a file with psx_resident_emit; 0: the pack cannot be made. `stock`: the bytes are
// the original's.
typedef int (*PSXResidentDerive)(PSXResidentSink* sink, uintptr_t file, const uint8_t* bytes,
                                 uint32_t padded_size, int stock, void* user);

typedef struct PSXResidentSpec {
    uint32_t struct_size;  // 72
    const char* title;     // folder in the cache; no dots, slashes or colons
    const char* format;    // begins the file's name: letters, digits, '-', '.' and '_'
    const PSXResidentFileSpec* files;
    uint32_t file_count;
    uint32_t strict;           // 1: a file with a digest must be the original
    uint32_t max_file_bytes;   // 0: 737280000
    PSXResidentDerive derive;  // may be null
    void* user;
    uint32_t keep;  // older packs of this format that stay in the cache; 0: 3
} PSXResidentSpec;

// Null when it failed. The pack lives until the next one with this title and format is prepared.
PSXResidentPack* psx_resident_prepare(const PSXResidentSpec* spec);

// From `derive`: `meta` are four words of the plugin's own, or null. The data is copied.
int psx_resident_emit(PSXResidentSink* sink, uint32_t file, uint32_t kind, const uint32_t* meta,
                      const void* data, uint32_t length);

// ---- What a pack holds. Null packs hold nothing; results may be null where they are pointers ----

uint32_t psx_resident_file_count(const PSXResidentPack* pack);
const uint8_t* psx_resident_file(const PSXResidentPack* pack, uint32_t index, uint32_t* size,
                                 uint32_t* padded_size);
uint32_t psx_resident_file_lba(const PSXResidentPack* pack, uint32_t index);
int psx_resident_file_stock(const PSXResidentPack* pack, uint32_t index);
uint32_t psx_resident_modified_files(const PSXResidentPack* pack);  // that are not stock

// `length` bytes from a sector of the disc on, when one file has them all.
const uint8_t* psx_resident_find_lba(const PSXResidentPack* pack, uint32_t sector, uint32_t length,
                                     uint32_t* file);

uint32_t psx_resident_derived_count(const PSXResidentPack* pack);
const uint8_t* psx_resident_derived(const PSXResidentPack* pack, uint32_t index, uint32_t* file,
                                    uint32_t* kind, uint32_t meta[4], uint32_t* size);

// ---- Help for plugins ----

typedef struct PSXResidentRange {
    uint32_t start, end;  // guest addresses
} PSXResidentRange;

// Whether guest memory has this SHA-256, as 64 lower-case digits.
int psx_resident_guest_ranges_match(const PSXResidentRange* ranges, uint32_t count,
                                    const char* sha256);

// Notes what the plugin did for a read. `op` must stay valid for the rest of the process.
void psx_resident_record(const char* op, int32_t file, uint32_t lba, uint32_t bytes, int served);

// ---- Reports as JSON; 0: the buffer is too small ----

int psx_resident_status_json(char* buffer, int capacity);
int psx_resident_events_json(char* buffer, int capacity, uint64_t first_frame, uint64_t last_frame,
                             uint32_t most);
