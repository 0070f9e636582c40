// Which BIOS image the session boots. The BIOS runs as compiled code, so only the very image that
// this code was made from will do: size and CRC-32 are checked before any of it runs. Every refusal
// is one notice. Main thread.
#pragma once

#include <cstdint>
#include <filesystem>
#include <string>

#include "codegen/bios_modules.h"
#include "core/memory/address_map.h"

struct LaunchState;

// Where a configured BIOS path leads: itself, a file of the same model, or one in a folder above
// the program. A path that leads nowhere comes back as it is.
std::filesystem::path resolve_bios_path(const std::string& text, const char* program);

// The backend that was made from exactly this file; null when none was, or it cannot be read. Both
// outputs may be null.
const PsxBiosBackend* bios_backend_for_file(const std::filesystem::path& path,
                                            uint32_t* crc32 = nullptr, uint64_t* size = nullptr);

// A usable retail image near the program; empty when there is none.
std::filesystem::path discover_retail_bios_near(const char* program);

// The session's image, its backend activated; empty when there is none. `configured` is what the
// player named; when it is empty, the image of the last run is looked for.
std::filesystem::path resolve_bios_for_runtime(const LaunchState& launch,
                                               const std::string& configured);

// Activates the image's backend, built first if need be.
bool validate_bios_for_launch(const std::filesystem::path& path);
