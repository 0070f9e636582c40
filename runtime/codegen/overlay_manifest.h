// The manifest beside a native overlay library tells which guest code the library was made from.
// Text, one fact a line, values as hex digits without a prefix:
//
//   S A0000000          segment of all entries, 0x80000000 without this line; before any F
//   P 0123456789ABCDEF  number that the library repeats; optional
//   L 1234ABCD          CRC-32 of the library's file; optional, but a wrong one keeps it out
//   F 801F2000 1234ABCD a function: its guest entry, the CRC-32 over all its ranges in order
//   R 801F2000 000000E4 a range of that function: start (always 0x80...), length; up to 16
//
// Other lines are comments, but no line has more than 128 characters or any beyond ASCII. The tool
// of this project begins with one that promises the line L, so that a file which was cut off shows.
// An entry lies in one of its function's ranges, and no two functions have the same one. The ranges
// hold instructions only, with the delay slot of each branch, which is no branch itself.
//
// A function whose entry is the lowest address of its ranges is also called for every other address
// in them, with that address in cpu->pc; it answers psx_native_bad_entry where it can't go on.
// Places where others can't be entered so need an F line of their own.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

constexpr int OVERLAY_MOST_RANGES = 16;

struct OverlayManifestRecord {
    uint32_t entry;  // with its segment
    uint32_t expected_crc;
    uint32_t present;  // 1
    uint32_t range_start[OVERLAY_MOST_RANGES];
    uint32_t range_length[OVERLAY_MOST_RANGES];
    int32_t range_count;
};

struct OverlayManifest {
    std::vector<OverlayManifestRecord> records;
    uint32_t segment = 0x80000000u;
    uint64_t pair_id = 0;
    bool has_pair_id = false;
    std::optional<uint32_t> library_crc;
    int provenance = 0;  // 0: no such line, 1: hosted, 2: orphan, -1: unclear
};

// An unreadable or malformed manifest has no records.
OverlayManifest parse_manifest(const std::string& path);

// Whether a single record may become a native function.
bool man_structurally_valid(const OverlayManifestRecord& record);
