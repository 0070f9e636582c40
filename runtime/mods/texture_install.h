#pragma once
#include <string>
#include "mods/package.h"
namespace TessaruneV4 {
bool texture_install_check(const ModPackage& package, const std::string& feature,
                           std::string* error, bool force);
}
