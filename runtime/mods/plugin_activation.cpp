// The start of a session for plugins: what the last one left is undone, then the plan's plugins are
// called and their hooks armed. Also the audit that finds plugins which no package can switch on.
#include <set>
#include <string>
#include <system_error>

#include "core/code/mod_code_sites.h"
#include "debug/launch_timing.h"
#include "enhance/projection.h"
#include "frontend/host_services.h"
#include "guest/function_overrides.h"
#include "mods/disc_files.h"
#include "mods/mod_session.h"
#include "mods/plan_install.h"
#include "mods/plugin_calls.h"
#include "textures/texture_packs.h"

namespace TessaruneV4 {

namespace {

std::string activation_error;
const ModResolution::Plugin* failed_plugin;  // of the committed plan, with that error

const ModResolution::Plugin* find_in_plan(const std::string& plugin_id) {
    for (const ModResolution::Plugin& plugin : runtime_mods().committed_plan.plugins) {
        if (plugin.plugin_id == plugin_id) {
            return &plugin;
        }
    }
    return nullptr;
}

void disarm_overrides() {
    func_override_reset_package_armed();
    for (FunctionOverridePlugin& override : function_override_plugins()) {
        override.armed = false;
    }
}

void forget_last_session() {
    psx_host_set_hud_draw_cb(nullptr, nullptr);
    mod_reset_plugin_sessions();
    activation_error.clear();
    failed_plugin = nullptr;
    disarm_overrides();
    clear_disc_requests();
    clear_function_entry_hooks();
    psx_projection_reset_session();
    clear_function_replacements();
    gpu_hd_textures_shutdown();
}

// Calls an override as one of its plugin's callbacks.
int invoke_package_override(CPUState* cpu, FuncOverride function, void* plugin) {
    return call_plugin_in_guest(static_cast<const ModResolution::Plugin*>(plugin), cpu,
                                [=] { return function(cpu); }) != 0;
}

// The plan is off for the session when an override finds no place.
bool arm_overrides() {
    RuntimeMods& mods = runtime_mods();
    for (FunctionOverridePlugin& override : function_override_plugins()) {
        const ModResolution::Plugin* plugin = find_in_plan(override.plugin_id);
        if (!plugin) {
            continue;
        }
        const int result =
            mods.own_view_only
                ? int(FUNC_OVERRIDE_BAD_ARGUMENT)
                : func_override_add_package_scoped(
                      override.name.c_str(), override.address, override.function,
                      override.guard_count ? override.guard_words : nullptr, override.guard_count,
                      override.cycle_cost, invoke_package_override,
                      const_cast<ModResolution::Plugin*>(plugin));
        if (result != FUNC_OVERRIDE_ADDED) {
            activation_error = "Cannot arm function override " + override.name +
                               " (registration error " + std::to_string(result) + ")";
            mods.last_error = activation_error;
            failed_plugin = plugin;
            mods.committed_plan.ok = false;
            disarm_overrides();
            return false;
        }
        override.armed = true;
    }
    func_override_install();
    return true;
}

bool activate(const ModResolution::Plugin& plugin) {
    const RegisteredPlugin* registered = mod_registered_plugin(plugin.plugin_id);
    if (!registered || !registered->activation) {
        return true;
    }
    HostLaunchTimingScope timing(HostLaunchStage::PLUGIN_CALLBACK, plugin.package.c_str(),
                                 plugin.feature.c_str());
    try {
        call_plugin(&plugin, nullptr, registered->activation);
    } catch (...) {
        activation_error = plugin_failure(&plugin);
        failed_plugin = &plugin;
        return false;
    }
    timing.mark_ok();
    return true;
}

bool activate_all() {
    RuntimeMods& mods = runtime_mods();
    mods.activating = true;
    psx_mod_immediate_begin_activation();
    bool active = true;
    for (const ModResolution::Plugin& plugin : mods.committed_plan.plugins) {
        active = active && activate(plugin);
    }
    psx_mod_immediate_end_activation();
    mods.activating = false;
    return active;
}

void read_manifests(const std::filesystem::path& folder, std::set<std::string>& declared,
                    ModPluginAudit& audit) {
    namespace fs = std::filesystem;
    std::error_code code;
    if (!fs::is_directory(folder, code)) {
        audit.errors.push_back(folder.string() + ": not a directory");
        return;
    }
    for (fs::recursive_directory_iterator entry(folder, code), end; !code && entry != end;
         entry.increment(code)) {
        if (entry->path().filename() != "manifest.toml" || !entry->is_regular_file(code)) {
            continue;
        }
        ModPackage package;
        std::string error;
        if (ModPackageManager::read_manifest(entry->path(), package, &error)) {
            audit.manifests++;
            for (const ModPlugin& plugin : package.plugins) {
                declared.insert(plugin.id);
            }
        } else {
            audit.errors.push_back(entry->path().string() + ": " + error);
        }
    }
    if (code) {
        audit.errors.push_back(folder.string() + ": " + code.message());
    }
}

}  // namespace

ModPluginAudit mod_audit_registered_plugins(const std::vector<std::filesystem::path>& folders) {
    ModPluginAudit audit;
    std::set<std::string> declared;
    for (const std::filesystem::path& folder : folders) {
        read_manifests(folder, declared, audit);
    }
    audit.declared.assign(declared.begin(), declared.end());
    for (const std::string& id : mod_registered_plugin_ids()) {
        if (!declared.contains(id)) {
            audit.undeclared.push_back(id);
        }
    }
    return audit;
}

bool mod_runtime_leave_out_failed_plugin() {
    if (!failed_plugin || failed_plugin->package.empty()) {
        return false;
    }
    ModProblems known = runtime_mods().preview_plan.problems;
    std::erase_if(known, [](const ModProblem& problem) {
        return problem.effect != ModProblem::Effect::LEFT_OUT;
    });
    known.push_back(
        {failed_plugin->package, failed_plugin->feature, "could not be started", activation_error});
    return install_own_selection(std::move(known), nullptr);
}

}  // namespace TessaruneV4

using namespace TessaruneV4;

void mod_runtime_activate_plugins() {
    HostLaunchTimingScope timing(HostLaunchStage::PLUGIN_ACTIVATION);
    forget_last_session();
    if (plan_in_force()) {
        clear_disc_changes();
        if (!arm_overrides() || !activate_all()) {
            return;
        }
        arm_plan_hooks();
    }
    timing.mark_ok();
}

const char* mod_runtime_activation_error() {
    return activation_error.empty() ? nullptr : activation_error.c_str();
}
