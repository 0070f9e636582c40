#include "mods/mod_session.h"
#include "mods/package_manager.h"
#include "mods/texture_install.h"
namespace TessaruneV4 {
bool texture_install_check(const ModPackage&, const std::string&, std::string*, bool) {
    return true;
}
const BrannicLauncherCModProvider* mod_runtime_launcher_provider() {
    return nullptr;
}
const ModFeature* find_feature(const ModPackage&, std::string_view) {
    return nullptr;
}
const ModResource* find_resource(const ModPackage&, std::string_view, std::string_view) {
    return nullptr;
}
void ModPackageManager::set_root(std::filesystem::path r) {
    root = std::move(r);
}
bool ModPackageManager::scan(std::string*) {
    return true;
}
bool ModPackageManager::save_state(std::string*) const {
    return true;
}
bool ModPackageManager::load_state(std::string*) {
    return true;
}
bool ModPackageManager::read_manifest(const std::filesystem::path&, ModPackage&, std::string*) {
    return false;
}
ModPackageRef ModPackageManager::selected_package(const std::string&) const {
    return nullptr;
}
std::string ModPackageManager::feature_option_value(const ModResolution&, const std::string&,
                                                    const std::string&, const std::string&) const {
    return "";
}
std::vector<std::string> ModPackageManager::dormant_selections() const {
    return {};
}
bool ModPackageManager::set_enabled(const std::string&, bool, std::string*) {
    return false;
}
bool ModPackageManager::set_option(const std::string&, const std::string&, const std::string&,
                                   std::string*) {
    return false;
}
bool ModPackageManager::set_feature_enabled(const std::string&, const std::string&, bool,
                                            std::string*) {
    return false;
}
bool ModPackageManager::set_feature_option(const std::string&, const std::string&,
                                           const std::string&, const std::string&, std::string*) {
    return false;
}
std::filesystem::path ModPackageManager::feature_resource_path(const std::string&,
                                                               const std::string&,
                                                               const std::string&) const {
    return {};
}
bool ModPackageManager::set_generated_feature_resource_default(const std::string&,
                                                               const std::string&,
                                                               const std::string&,
                                                               const std::filesystem::path&,
                                                               std::string*) {
    return false;
}
bool ModPackageManager::prepare_resources(const std::string&, const std::filesystem::path&,
                                          const std::filesystem::path&, std::string*, bool,
                                          const ModPrepareProgress&) {
    return true;
}
ModResolution ModPackageManager::resolve(const std::string&, const std::string&, const std::string&,
                                         bool) const {
    ModResolution r;
    r.ok = true;
    return r;
}
}  // namespace TessaruneV4
