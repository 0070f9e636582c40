// Shows the runtime the main executable as the disc holds it. While guest RAM still has these
// bytes, the compiled code runs; without them everything goes through the interpreter. Once a
// session, main thread.
#pragma once

#include <cstdint>
#include <filesystem>

// Returns the CRC-32 of its code, which tells games apart; 0 without any. `executable` may be a
// file on this machine or only the name of one on the disc.
uint32_t arm_text_image_guard(const std::filesystem::path& executable, uint32_t load_address,
                              const std::filesystem::path& disc);
