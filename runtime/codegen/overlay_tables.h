// What the loader of native overlay libraries knows, for its own files only: the functions that
// loaded libraries brought (candidates), the records of libraries that were found but not opened,
// and how both are found by guest address. Written by the start-up worker until start-up has joined
// it, then on the emulation thread. Everything only grows, and nothing moves in memory.
#pragma once

#include <array>
#include <bitset>
#include <cstdint>
#include <deque>
#include <set>
#include <span>
#include <string>
#include <unordered_map>
#include <vector>

#include "codegen/overlay_cache.h"
#include "codegen/overlay_manifest.h"
#include "core/memory/address_map.h"
#include "guest/compiled_code.h"

constexpr uint32_t OVERLAY_SEGMENT = 0xE0000000;

constexpr size_t MAX_OVERLAY_LIBRARIES = 4096;  // found, loaded, and validated pairs
constexpr size_t MAX_OVERLAY_CANDIDATES = 32768;
constexpr size_t MAX_OVERLAY_LAZY_RECORDS = 65536;
constexpr size_t MAX_OVERLAY_RANGE_LINKS = 262144, MAX_OVERLAY_LAZY_LINKS = 524288;

// ---- Guest code that host code was made from ----

enum OverlayMatch : uint8_t {
    OVERLAY_MATCHES = 0,
    OVERLAY_DIFFERS = 1,
    OVERLAY_HOOKED =
        2,  // matches, but a mod changes an instruction, which only the interpreter can
    OVERLAY_UNTESTED = 255
};

struct OverlayCode {
    PsxCodeRange ranges[OVERLAY_MOST_RANGES];  // physical
    uint32_t range_count;
    uint32_t expected_crc;

    // What is known about RAM: the answer, the writes of its pages at that time, and until when no
    // page of any code was written.
    OverlayMatch match;
    uint32_t page_writes;
    uint64_t unchanged_at;

    std::span<const PsxCodeRange> parts() const { return {ranges, range_count}; }
};

// The record's code, untested. Functions that can be entered at several places have a record for
// each; those side by side share their code.
using OverlayCodes = std::deque<OverlayCode>;
OverlayCode& overlay_code_of(const OverlayManifestRecord& record, OverlayCodes& codes);

// Whether RAM holds the code now. Costs a comparison until any page with code is written, some
// additions until one of its own is, then a CRC.
bool overlay_code_test(OverlayCode& code);
bool overlay_code_matches(OverlayCode& code);

bool overlay_code_live_crc(const OverlayCode& code, uint32_t* crc);  // false: not all in RAM
uint32_t overlay_code_page_writes(const OverlayCode& code);
bool overlay_code_contains(const OverlayCode& code, uint32_t physical);

// Whether the code in RAM branches only where its delay slots belong to it, too.
bool ranges_delay_slots_hashed(const OverlayCode& code);

// ---- Functions of loaded libraries ----

struct OverlayCandidate {
    uint32_t entry;  // physical
    uint32_t segment;
    PsxGuestFunction function;
    OverlayCode* code;
    bool counted_valid;  // in `valid_candidates`
    bool disabled;       // for good
    bool device_touch;   // differed from the interpreter: never run
    uint8_t tier;        // OVERLAY_TIER_...
    uint32_t diff_passes;
    void (*flush_cycles)();
    int32_t owner;  // number of its library
    int32_t next;   // with the same entry, higher tiers and newer ones first; -1: none
};

// Whether RAM holds its code and nothing speaks against it.
bool overlay_candidate_is_valid(OverlayCandidate& candidate);
void overlay_candidate_disable(OverlayCandidate& candidate);
bool range_candidate_matches(OverlayCandidate& candidate, uint32_t segment, uint32_t physical);

// ---- Libraries on disk ----

struct OverlayCacheEntry {
    OverlayCacheFile file;
    uint32_t segment;
    OverlayTier tier;
    bool is_resident;
    bool is_indexed;  // its manifest was read and fits the folder
    bool is_loaded;   // or was found to be the copy of a loaded one
    bool is_abi_checked;
    bool has_failed;     // to load, or is of another interface
    bool is_suppressed;  // the candidates had no room
    int32_t manifest_records;
    int32_t first_record, record_count;  // in `lazy`

    bool is_complete() const { return manifest_records > 0 && manifest_records == record_count; }
};

// A function of a library that is not open yet.
struct OverlayLazyRecord {
    int32_t library;
    uint32_t entry;  // with its segment
    OverlayCode* code;
    int32_t next_same_hash;  // newer ones first
};

struct OverlayLoadedPair {
    int tier, provenance;
    uint64_t pair_id;
    std::vector<OverlayManifestRecord> records;
};

bool overlay_library_is_in_ram(const OverlayCacheEntry& library);  // the code of all its functions

// What has code in each page. Numbers are added in rising order.
struct OverlayPageIndex {
    std::array<std::vector<int32_t>, CODE_PAGE_COUNT> pages;
    uint32_t links = 0;

    // False when that would take more than `most` links altogether.
    bool add(int32_t number, const OverlayCode& code, uint32_t most);
};

// ---- All of it ----

constexpr uint32_t overlay_entry_hash(uint32_t physical) {
    return physical * 31153u & 0xFFFF;
}

struct OverlayTables {
    bool ready = false;
    std::string cache_root, game_key, canonical_root;
    uint32_t game_code = 0;

    OverlayCodes codes, lazy_codes;
    std::vector<OverlayCandidate> candidates;  // room for all is reserved
    struct {
        uint32_t entry;  // physical; 0: free
        int32_t first;
    } entries[65536];  // open addressing
    std::bitset<PSX_RAM_CAPACITY / 4> exact_entries;
    OverlayPageIndex by_page;
    bool range_links_full = false;

    std::vector<OverlayCacheEntry> cache;
    std::unordered_map<std::string, size_t> cache_by_path;
    std::vector<OverlayLazyRecord> lazy;       // too
    std::array<int32_t, 65536> lazy_by_entry;  // newest; -1: none
    OverlayPageIndex lazy_by_page;
    bool lazy_full = false;
    std::vector<uint32_t> regions;  // where on-demand loading looked; at most 256

    std::set<std::string> loaded;  // paths
    std::vector<OverlayLoadedPair> loaded_pairs;

    // Each starts at 1, so that nothing remembered from before matches.
    uint64_t code_writes = 1;      // into any page with code
    uint64_t known_libraries = 1;  // advances when an address may have got native code
    uint64_t known_candidates = 1;

    struct {
        uint64_t refused_calls, interpreter_fallbacks, stale, fast_hits, rehashes, mismatches;
        uint64_t revalidations, invalidations, native_calls, would_run;
        uint64_t segment_native, segment_interpreted;
        uint64_t dropped_candidates, reused_pairs;
        uint64_t loading_us, longest_load_us, last_load_us;
        uint32_t self_modified, last_crc;
        int32_t valid_candidates;
        bool candidates_full, lazy_load_tried;
    } count = {};
};
extern OverlayTables g_overlays;

inline bool overlay_code_matches(OverlayCode& code) {
    return code.unchanged_at == g_overlays.code_writes ? code.match == OVERLAY_MATCHES
                                                       : overlay_code_test(code);
}

// The status text; nothing is printed. Always 0, the answer of those who give up.
int loader_log(const char* format, ...) __attribute__((format(printf, 1, 2)));

// First candidate at a physical entry, -1: none.
int32_t overlay_first_candidate(uint32_t physical);

// The candidate that may go on at an address inside of its code; -1: none.
int32_t overlay_find_by_range(uint32_t segment, uint32_t physical);

// Whether a library that is not open has a function at this guest address.
bool overlay_has_lazy_entry(uint32_t pc);

// Where the modified pages around an address begin.
uint32_t overlay_region_start(uint32_t physical);

// Opens the best library for an address; true when one was loaded.
bool try_load_region(uint32_t segment, uint32_t physical);

// Null with the reason when the file is not the one that its manifest speaks of: the system would
// crash on a damaged library, or the game run wrongly.
void* overlay_open_library(const std::string& path, const OverlayManifest& manifest,
                           std::string* error);

// Candidates registered; 0: none, the library is closed; -1: a copy of a loaded pair. `handle` may
// be null, and belongs to this function.
int load_one_dll(const std::string& path, void* handle);

OverlayCacheEntry* overlay_find_in_cache(const std::string& path);  // or null

// Opens the libraries of a folder once, so that none of another interface is tried during play.
void abi_preflight_sweep(const std::string& folder);
