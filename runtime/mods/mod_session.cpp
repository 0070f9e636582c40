#include "mods/mod_session.h"

namespace TessaruneV4 {

bool mod_runtime_initialize(const std::filesystem::path&, const std::string&, uint32_t,
                            const std::filesystem::path&, std::string*) {
    return true;
}

bool mod_runtime_commit(const std::filesystem::path&, std::string*, bool) {
    return true;
}
void mod_runtime_set_progress_hook(ModProgress) {}
void mod_runtime_set_mounted_disc_resolver(const char* (*)(), int (*)()) {}
std::filesystem::path mod_runtime_effective_disc_path() {
    return {};
}

bool mod_runtime_savestate_scope(std::string* scope, std::string*) {
    scope->clear();
    return true;
}

std::string mod_runtime_session_plan_fp() {
    return {};
}
bool mod_runtime_netplay_view_active() {
    return false;
}
void mod_runtime_end_netplay() {}
void mod_runtime_set_netplay_lobby_view(bool) {}
void mod_runtime_set_netplay_content_negotiation(bool) {}
void mod_runtime_set_hide_hidden_features(bool) {}

const BrannicLauncherCModProvider* mod_runtime_launcher_provider() {
    return nullptr;
}

ModPluginAudit mod_audit_registered_plugins(const std::vector<std::filesystem::path>&) {
    return {};
}
std::vector<std::string> mod_registered_plugin_ids() {
    return {};
}

}  // namespace TessaruneV4

void mod_runtime_activate_plugins() {}
const char* mod_runtime_activation_error() {
    return nullptr;
}
