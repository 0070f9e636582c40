#include "settings/settings_files.h"
#include "support/ini_document.h"

namespace TessaruneV4 {

bool upsert_game_toml_controller_bool(const std::filesystem::path& game_toml,
                                      const std::string& key, bool value) {
    IniDocument file(IniComments::TOML);
    if (key.empty() || file.load(game_toml) == IniDocument::Load::UNREADABLE) {
        return false;  // unreadable is not empty: writing now would lose the game's configuration
    }
    file.set("controller", key, value ? "true" : "false");
    return file.save(game_toml);
}

}  // namespace TessaruneV4
