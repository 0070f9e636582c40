// Which disc an image holds: serial, region, checksum and table of contents, with sentences for the
// player where something is wrong. Start-up and the launcher ask before a disc is mounted. Any
// thread; with the checksum it reads the whole image.
#pragma once

#include <cstdint>
#include <filesystem>
#include <string>
#include <string_view>

#include "cdrom/disc_image.h"

namespace TessaruneV4 {

struct DiscIdentity {
    bool opened = false;
    bool has_iso_volume = false;
    bool odd_sectors = false;  // of a size that cannot be played; `reason` tells
    bool cut_short = false;    // the volume says that it is longer than the image
    std::string volume_id;
    std::string serial;  // "SCUS-97731"; empty when the disc names none
    std::string region;  // "NTSC-U", "PAL", "NTSC-J" or empty
    bool expected_id_given = false;
    bool id_matches = false;
    bool crc_computed = false;
    uint32_t crc32 = 0;
    bool crc_expected = false;
    bool crc_matches = false;
    bool is_chd = false;
    bool via_cue = false;  // the three flags of the path's resolution
    bool fell_back = false;
    bool track_file_replaced = false;
    bool toc_opened = false;
    uint32_t track_count = 1;
    uint32_t leadout_lba = 0;
    std::string toc_fingerprint;  // 64 hexadecimal digits; empty without a table of contents
    bool netplay_ok = true;       // false when the disc fails what netplay asks for
    std::string netplay_reason;
    std::string reason;  // why identification failed, for the player
};

// What a netplay session asks of a disc.
struct NetplayDiscExpect {
    bool require_cue = false;  // a form that carries all tracks
    int required_tracks = 0;   // 0 or less: any
    bool leadout_required = false;
    uint32_t required_leadout_lba = 0;
    std::string required_toc_fingerprint;  // empty: any
};

// `compute_crc` reads the whole image; `check_crc` also compares the result with `expected_crc`.
DiscIdentity identify_disc(const std::filesystem::path& path, std::string_view expected_id = {},
                           uint32_t expected_crc = 0, bool check_crc = false,
                           bool compute_crc = false, const NetplayDiscExpect* expect = nullptr);

void apply_netplay_disc_expect(DiscIdentity& identity, const NetplayDiscExpect& expect);

// Why there is no game to be played in the image, with what to do; empty when there is one.
std::string why_no_game_disc(const std::filesystem::path& path, const DiscIdentity& identity);

bool disc_has_volume(PS1::ISOReader& disc);  // of ISO 9660, where consoles look for it

// SHA-256 over the open disc's track layout: the same for every form of one dump.
std::string disc_toc_fingerprint(const PS1::ISOReader& disc);

// The name of the executable that the console boots, for `ReadFile`.
std::string disc_boot_file(PS1::ISOReader& disc);

// The region of an open disc, by the boot file that it names.
std::string disc_region(PS1::ISOReader& disc);

// "NTSC-U" for "SCUS-97731", and so on; empty for unknown letters.
std::string region_from_serial(std::string_view serial);

}  // namespace TessaruneV4
