// Holds a plan against the player's disc and folders before the game starts, so that a mod which
// was made for something else stays out whole. Each check adds to the plan's problems. For the
// files of this folder only.
#pragma once

#include <filesystem>
#include <string>

#include "mods/plan.h"

namespace TessaruneV4 {

void check_texture_packs(ModResolution& plan);
void check_covered_ranges(ModResolution& plan);  // what overlays replace on the player's own disc

// What writes expect in the executable and on the disc that will be in the drive.
void check_expected_bytes(ModResolution& plan, const std::filesystem::path& disc);

// The file that the player's CUE sheet names first; any other image itself. Empty with a reason.
std::filesystem::path raw_image_path(std::string& reason);

}  // namespace TessaruneV4
