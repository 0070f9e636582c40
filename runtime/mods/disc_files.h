// The disc as mods see it, for plugins and for packs of resident files: read through the plan's
// changes even before the drive shows them. For the files of this folder only.
#pragma once

#include <cstdint>
#include <filesystem>
#include <string>
#include <vector>

#include "cdrom/disc_image.h"

namespace TessaruneV4 {

constexpr uint32_t MOST_FILE_BYTES = 737280000;  // 360000 sectors

// While one exists, all reads of its thread share one open image.
class ModDiscReadSession {
  public:
    ModDiscReadSession();
    ~ModDiscReadSession();
    ModDiscReadSession(const ModDiscReadSession&) = delete;
};

// The file in whole sectors of 2048 bytes, with its place and exact size. `limit` of 0: none. False
// with the reason, and nothing in the list.
bool mod_runtime_read_disc_file_sectors(const std::string& path, uint32_t limit,
                                        std::vector<uint8_t>& sectors, uint32_t* first_sector,
                                        uint32_t* size, std::string* error);

// ---- From mod_disc.cpp ----

void build_disc_index();     // of the committed plan, for the reads of single sectors
void clear_disc_changes();   // what plugins did to the disc while they were activated
void clear_disc_requests();  // and which one they wanted

std::filesystem::path effective_disc();  // the image that the session boots
bool open_effective_disc(PS1::ISOReader& disc);

// User data with all changes; false when the sector holds none.
bool read_modded_sector(PS1::ISOReader& disc, uint32_t lba, uint8_t* out);

bool may_change_disc();  // a plugin is being activated

// Returns the first sector of the file's data behind the end of the disc, 0 when there is no room.
uint32_t append_disc_file(const PS1::ISOReader& disc, const uint8_t* bytes, uint32_t size);

}  // namespace TessaruneV4
