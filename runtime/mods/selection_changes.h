// Changes of the player's selection, from the launcher and from the menu in the game. Each is kept
// in state.toml and resolved again, so that the launcher shows what it leads to; it takes effect at
// the next commit. 1, or 0 with the reason in `last_error`. For the files of this folder only.
#pragma once

#include <functional>
#include <string>

#include "mods/package.h"

namespace TessaruneV4 {

// `change` does the change itself, and returns false with a reason when it cannot.
int change_selection(const std::function<bool(std::string* error)>& change);

int feature_enable_impl(const char* package, const char* feature, int enable);
int feature_set_option_impl(const char* package, const char* feature, const char* option,
                            const char* value);

// The selection as it stands becomes the plan that the launcher shows.
void resolve_preview();

// Whether a plugin of this feature has switched vsync off although its manifest doesn't say so.
bool feature_forced_vsync_off(const std::string& package, const std::string& feature);

// ---- Texture packs. Reading one takes its time, so verdicts are kept ----

struct TexturePackVerdict {
    bool ok = false;
    std::string message;
    std::string folder;  // of the pack, which may lie below the one that was chosen
};

// Of a folder for a game id. `again` looks anew. Without an id any folder will do, also one that is
// to be filled; it is looked at again when something was put into it.
TexturePackVerdict texture_pack_verdict(const std::string& folder, const std::string& game_id,
                                        bool again);
void forget_texture_pack_verdicts();  // the player has chosen another folder

// Of all folders that the feature needs; a feature whose option "replacements" is off needs none.
bool texture_install_check(const ModPackage& package, const std::string& feature,
                           std::string* error, bool again);

}  // namespace TessaruneV4
