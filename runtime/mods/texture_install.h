// Whether a feature that replaces textures has a pack that fits the game. Reading a pack takes its
// time, so verdicts are kept. For the files of this folder only.
#pragma once

#include <string>

#include "mods/package.h"

namespace TessaruneV4 {

struct TexturePackVerdict {
    bool ok = false;
    std::string message;
};

// Of a folder for a game id. `again` looks anew. Without an id any folder will do, also one that is
// to be filled.
TexturePackVerdict texture_pack_verdict(const std::string& folder, const std::string& game_id,
                                        bool again);
void forget_texture_pack_verdicts();  // the player has chosen another folder

// Of all folders that the feature needs; a feature whose option "replacements" is off needs none.
bool texture_install_check(const ModPackage& package, const std::string& feature,
                           std::string* error, bool again);

}  // namespace TessaruneV4
