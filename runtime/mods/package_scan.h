// What scanning the catalog and installing an archive share. For the files of this folder only.
#pragma once

#include <string>
#include <vector>

#include "mods/package.h"

namespace TessaruneV4 {

// Takes out features with everything that belongs to them. False: none is left.
bool strip_features(ModPackage& package, const std::vector<std::string>& features);
bool strip_developer_features(ModPackage& package);  // those of the developer channel

// Ids, versions and option values that would be cut in the launcher's records, and then name
// something else when they come back.
std::vector<std::string> texts_too_long_for_launcher(const ModPackage& package);

}  // namespace TessaruneV4
