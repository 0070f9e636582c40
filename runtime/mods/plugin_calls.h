// How the runtime calls plugin code: with the plugin and the CPU state that it may act on noted for
// the functions of plugin_api.h, and put back afterwards. Calls nest when plugins run guest code,
// which may also leave them by a long jump; nothing here needs a destructor. For the files of this
// folder only.
#pragma once

#include <string>
#include <type_traits>

#include "mods/hooks.h"
#include "mods/plugin_registry.h"
#include "mods/runtime_mods.h"

namespace TessaruneV4 {

// While an exception of the plugin is being caught: what went wrong, as a sentence, and the end of
// the program with it.
std::string plugin_failure(const ModResolution::Plugin* plugin);
[[noreturn]] void plugin_threw(const ModResolution::Plugin* plugin);

// Exceptions pass on, with everything put back.
template <typename Call>
auto call_plugin(const ModResolution::Plugin* plugin, CPUState* cpu, Call call) {
    PsxModEntryContext outer;
    mod_runtime_function_entry_context_save(&outer);
    RuntimeMods& mods = runtime_mods();
    mods.active_plugin = plugin;
    mods.active_cpu = cpu;
    mods.finish_requested = false;
    try {
        if constexpr (std::is_void_v<decltype(call())>) {
            call();
            mod_runtime_function_entry_context_restore(&outer);
        } else {
            const auto result = call();
            mod_runtime_function_entry_context_restore(&outer);
            return result;
        }
    } catch (...) {
        mod_runtime_function_entry_context_restore(&outer);
        throw;
    }
}

// For calls out of guest code and C functions, which no exception may cross.
template <typename Call>
auto call_plugin_in_guest(const ModResolution::Plugin* plugin, CPUState* cpu, Call call) {
    try {
        return call_plugin(plugin, cpu, call);
    } catch (...) {
        plugin_threw(plugin);
    }
}

// Calls one callback of every plugin of the plan that has it.
template <typename Callback>
void call_plan_plugins(Callback RegisteredPlugin::*callback) {
    for (const ModResolution::Plugin& plugin : runtime_mods().committed_plan.plugins) {
        const RegisteredPlugin* registered = mod_registered_plugin(plugin.plugin_id);
        if (registered && registered->*callback) {
            call_plugin_in_guest(&plugin, nullptr, registered->*callback);
        }
    }
}

// ---- Armed hooks (mod_hooks.cpp) ----

void arm_plan_hooks();              // of the committed plan's plugins
void clear_function_entry_hooks();  // takes them all away, but not the next ones
void clear_function_replacements();

// Whether a plan is in force. Of a plan that only changes the own picture in a match, nothing runs
// outside that picture.
bool plan_in_force();
bool plan_runs_in_guest();

// Host-output plugins of such a plan may look at the game, but change nothing.
bool plugin_writes_blocked();

// ---- mod_options.cpp ----

extern uint64_t vblank_sequence;  // guest frames since the program started
void clear_live_options();

}  // namespace TessaruneV4
