// Patches for cartridge images: IPS, its variant with 32-bit offsets, and BPS, which also checks
// that it meets the right image. Any thread.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

using RomBytes = std::vector<uint8_t>;

// Nothing when the patch is broken, for another image, or makes more than a cartridge can hold.
std::optional<RomBytes> rom_patch_apply(std::span<const uint8_t> source,
                                        std::span<const uint8_t> patch);
