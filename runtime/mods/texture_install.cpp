#include "mods/texture_install.h"

#include <fmt/format.h>

#include <map>

#include "mods/manifest_values.h"
#include "mods/runtime_mods.h"
#include "textures/texture_packs.h"

namespace TessaruneV4 {

namespace {

std::map<std::pair<std::string, std::string>, TexturePackVerdict>& verdicts() {
    static std::map<std::pair<std::string, std::string>, TexturePackVerdict> known;
    return known;
}

}  // namespace

TexturePackVerdict texture_pack_verdict(const std::string& folder, const std::string& game_id,
                                        bool again) {
    const std::pair key(game_id, folder);
    const auto known = verdicts().find(key);
    if (known != verdicts().end() && !again) {
        return known->second;
    }
    if (game_id.empty()) {
        const int pictures = gpu_hd_textures_count(folder.c_str());
        return verdicts()[key] = {true, pictures ? fmt::format("Selected: {} pictures", pictures)
                                                 : "No pictures for textures in this folder yet"};
    }
    char pack[4096] = "", message[1024] = "";
    const bool ok = gpu_hd_textures_validate_install(folder.c_str(), game_id.c_str(), pack,
                                                     sizeof pack, message, sizeof message) != 0;
    return verdicts()[key] = {ok, message};
}

void forget_texture_pack_verdicts() {
    verdicts().clear();
}

bool texture_install_check(const ModPackage& package, const std::string& feature,
                           std::string* error, bool again) {
    const ModPackageManager& manager = runtime_mods().package_manager;
    if (manager.feature_option_value(package.id, feature, "replacements") == "false") {
        return true;
    }
    for (const ModResource& resource : package.resources) {
        if (resource.feature != feature || resource.texture_game_id.empty()) {
            continue;
        }
        const TexturePackVerdict verdict = texture_pack_verdict(
            manager.feature_resource_path(package.id, feature, resource.id).string(),
            resource.texture_game_id, again);
        if (!verdict.ok) {
            return mod_failure(error, verdict.message);
        }
    }
    return true;
}

}  // namespace TessaruneV4
