// Where native overlay libraries lie on disk, and the list of those that were found there:
//
//   ROOT/GAME/TIER/ARCH/cg18_e060fa62_gcXXXXXXXX_f0/            code in the 0x80000000 segment
//                                                  /seg-kuseg/  in the 0x00000000 segment
//                                                  /seg-kseg1/  in the 0xA0000000 segment
//     REGION_CRC.so, REGION_CRC_XXXXXXXX.so   a library; three words of eight hex digits each
//     the same with .ranges                   its manifest (codegen/overlay_manifest.h)
//     the same with .resident                 optional; BIOS code, loaded at once
//
// REGION is the physical address at which the code's modified pages begin, CRC anything that tells
// two versions of a region apart. TIER is "gcc" or "tcc", ARCH overlay_loader_arch_abi(), XXXXXXXX
// behind "gc" the game-code word that start-up gives to the loader. A library is only looked at
// when its manifest is there, so writers move the library into place first and the manifest last.
// The start-up worker uses this, after it has ended the emulation thread.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

enum OverlayTier { OVERLAY_TIER_OTHER = 0, OVERLAY_TIER_TCC = 1, OVERLAY_TIER_GCC = 2 };

extern const char OVERLAY_RESIDENT_MARKER[];  // must stand in a .resident file

const char* overlay_loader_arch_abi();  // "linux-x86_64", "macos-arm64"
uint32_t overlay_loader_codegen_hash();

std::string overlay_cache_tag(uint32_t game_code);  // "cg18_..."
std::string overlay_cache_folder(const std::string& root, const std::string& game_key,
                                 OverlayTier tier, uint32_t game_code);

// The words in a library's file name; false for every other name.
struct OverlayCacheName {
    uint32_t region, crc;
};
bool overlay_cache_name_parse(const std::string& name, OverlayCacheName* words);

// Top three bits of the guest addresses of a library's code, by the folder that holds it.
uint32_t overlay_cache_segment(const std::string& path);
bool overlay_cache_is_bios_resident(const std::string& path);
OverlayTier overlay_cache_tier_of_path(const std::string& path);
