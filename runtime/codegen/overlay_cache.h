// Where native overlay libraries lie on disk, and what their file names say:
//
//   ROOT/GAME/TIER/ARCH/cg18_HHHHHHHH_gcXXXXXXXX_f0/            code in the 0x80000000 segment
//                                                  /seg-kuseg/  in the 0x00000000 segment
//                                                  /seg-kseg1/  in the 0xA0000000 segment
//     REGION_CRC.so, REGION_CRC_XXXXXXXX.so   a library; three words of eight hex digits each
//     the same with .ranges                   its manifest (codegen/overlay_manifest.h)
//     the same with .resident                 optional; BIOS code, loaded at once
//
// REGION is the physical address at which the code's modified pages begin, CRC anything that tells
// two versions of a region apart. TIER is "gcc" or "tcc", ARCH overlay_loader_arch_abi(), HHHHHHHH
// overlay_loader_codegen_hash(), XXXXXXXX behind "gc" the game-code word that start-up gives to the
// loader. Whoever finds a library reads its manifest, so writers move the manifest into place
// first.
// No state; any thread.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <vector>

enum OverlayTier { OVERLAY_TIER_OTHER = 0, OVERLAY_TIER_TCC = 1, OVERLAY_TIER_GCC = 2 };

inline constexpr char OVERLAY_RESIDENT_MARKER[] = "tessarune bios resident shard v1";

const char* overlay_loader_arch_abi();  // "linux-x86_64", "macos-arm64"
uint32_t overlay_loader_codegen_hash();

const char* overlay_tier_folder(OverlayTier tier);  // "gcc", "tcc"
std::string overlay_cache_tag(uint32_t game_code);  // "cg18_..."
std::string overlay_cache_folder(const std::string& root, const std::string& game_key,
                                 OverlayTier tier, uint32_t game_code);

struct OverlayCacheFile {
    std::string path;
    uint32_t region, crc;
    int64_t modified;  // seconds
};

// The words in a library's file name; false for every other name.
bool psx_overlay_cache_name_parse(const std::string& name, OverlayCacheFile* file);

// The libraries that lie directly in a folder, in the order of their names, but for those whose
// path the caller knows.
std::vector<OverlayCacheFile> psx_overlay_posix_scan_cache_dir(
    const std::string& folder,
    const std::function<bool(const std::string& path)>& is_known = nullptr);

// The name of a neighbour that holds libraries for other generated code; empty: there is none.
std::string psx_overlay_posix_find_other_cache_tag(const std::string& folder,
                                                   const std::string& tag);

// What the folders of a library's path tell: top three bits of its code's guest addresses, tier.
uint32_t cache_seg_from_path(const std::string& path);
OverlayTier overlay_tier_of_path(const std::string& path);

std::string overlay_side_file(const std::string& library, const char* extension);
bool cache_path_is_bios_resident(const std::string& path);

// Absolute and without links; empty when nothing is there.
std::string overlay_path_canonicalize(const std::string& path);
