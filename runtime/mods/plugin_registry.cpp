#include "mods/plugin_registry.h"

#include <algorithm>
#include <map>

#include "core/cpu/mips_instruction.h"
#include "core/memory/address_map.h"
#include "mods/manifest_values.h"

namespace TessaruneV4 {

namespace {

constexpr uint32_t GUEST_FUNCTIONS = 0x0F000000;  // 16 MiB of addresses where nothing is fitted

using Plugins = std::map<std::string, RegisteredPlugin, std::less<>>;

Plugins& plugins() {
    static Plugins registered;
    return registered;
}

RegisteredPlugin& find_or_create(std::string_view id) {
    return plugins().try_emplace(std::string(id)).first->second;
}

template <typename Callback>
int set_callback(const char* id, Callback RegisteredPlugin::*field, Callback callback) {
    if (!id || !valid_mod_id(id) || !callback) {
        return 0;
    }
    RegisteredPlugin& plugin = find_or_create(id);
    if (plugin.*field) {
        return 0;
    }
    plugin.*field = callback;
    return 1;
}

int add_function_hook(const char* id, const PluginFunctionHook& hook) {
    if (!id || !valid_mod_id(id) || (!hook.entry && !hook.filter) || hook.address == 0) {
        return 0;
    }
    std::vector<PluginFunctionHook>& hooks = find_or_create(id).function_hooks;
    if (std::any_of(hooks.begin(), hooks.end(), [&](const PluginFunctionHook& other) {
            return psx_same_place(other.address, hook.address);
        })) {
        return 0;
    }
    hooks.push_back(hook);
    return 1;
}

bool is_instruction_in_ram(uint32_t address) {
    return address < PSX_KSEG2 && address % 4 == 0 && psx_is_ram(address);
}

bool is_load_or_store(uint32_t word) {
    const uint32_t opcode = Instruction(word).opcode();
    return (opcode >= 0x20 && opcode <= 0x26) || (opcode >= 0x28 && opcode <= 0x2B) ||
           opcode == 0x2E || opcode == 0x32 || opcode == 0x3A;
}

}  // namespace

bool RegisteredPlugin::has_callbacks() const {
    return savestate || activation || session_reset || vblank || pcm || !function_hooks.empty() ||
           !guest_functions.empty() || !instruction_hooks.empty();
}

const RegisteredPlugin* mod_registered_plugin(std::string_view id) {
    const auto plugin = plugins().find(id);
    return plugin == plugins().end() ? nullptr : &plugin->second;
}

bool mod_plugin_registered(std::string_view id) {
    const RegisteredPlugin* plugin = mod_registered_plugin(id);
    return plugin && (plugin->has_callbacks() || plugin->override_marker);
}

std::vector<std::string> mod_registered_plugin_ids() {
    std::vector<std::string> ids;
    for (const auto& [id, plugin] : plugins()) {
        if (plugin.has_callbacks()) {
            ids.push_back(id);
        }
    }
    return ids;
}

std::vector<FunctionOverridePlugin>& function_override_plugins() {
    static std::vector<FunctionOverridePlugin> overrides;
    return overrides;
}

void mod_reset_plugin_sessions() {
    for (const auto& [id, plugin] : plugins()) {
        if (plugin.session_reset) {
            plugin.session_reset();
        }
    }
}

void mod_clear_plugins_for_tests() {
    plugins().clear();
    function_override_plugins().clear();
}

}  // namespace TessaruneV4

using TessaruneV4::RegisteredPlugin;

int psx_mod_register_activation_plugin(const char* id, PsxModCallback callback) {
    return TessaruneV4::set_callback(id, &RegisteredPlugin::activation, callback);
}
int psx_mod_register_session_reset_plugin(const char* id, PsxModCallback callback) {
    return TessaruneV4::set_callback(id, &RegisteredPlugin::session_reset, callback);
}
int psx_mod_register_vblank_plugin(const char* id, PsxModCallback callback) {
    return TessaruneV4::set_callback(id, &RegisteredPlugin::vblank, callback);
}
int psx_mod_register_savestate_plugin(const char* id, PsxModCallback callback) {
    return TessaruneV4::set_callback(id, &RegisteredPlugin::savestate, callback);
}
int psx_mod_register_pcm_plugin(const char* id, PsxModPcm callback) {
    return TessaruneV4::set_callback(id, &RegisteredPlugin::pcm, callback);
}

int psx_mod_register_option_changed_plugin(const char* id, PsxModOptionChanged callback) {
    if (!id || !TessaruneV4::valid_mod_id(id) || !callback) {
        return 0;
    }
    TessaruneV4::find_or_create(id).option_changed = callback;
    return 1;
}

int psx_mod_register_function_entry_plugin(const char* id, uint32_t address,
                                           PsxModFunctionEntry entry) {
    return TessaruneV4::add_function_hook(id, {address, entry, nullptr});
}
int psx_mod_register_function_filter_plugin(const char* id, uint32_t address,
                                            PsxModFunctionFilter filter) {
    return TessaruneV4::add_function_hook(id, {address, nullptr, filter});
}

int psx_mod_register_guest_function_plugin(const char* id, uint32_t address,
                                           PsxModFunctionEntry function) {
    using namespace TessaruneV4;
    const uint32_t phys = psx_physical(address);
    if (!id || !valid_mod_id(id) || !function || address >= PSX_KSEG2 || address % 4 != 0 ||
        phys >> 24 != GUEST_FUNCTIONS >> 24) {
        return 0;
    }
    for (const auto& [other_id, plugin] : plugins()) {
        for (const PluginFunctionHook& other : plugin.guest_functions) {
            if (other.address == phys) {
                return 0;
            }
        }
    }
    find_or_create(id).guest_functions.push_back({phys, function, nullptr});
    return 1;
}

int psx_mod_register_instruction_plugin(const char* id, uint32_t address, uint32_t word,
                                        PsxModInstruction callback) {
    using namespace TessaruneV4;
    if (!id || !valid_mod_id(id) || !callback || !is_instruction_in_ram(address)) {
        return 0;
    }
    auto& hooks = find_or_create(id).instruction_hooks;
    const uint32_t phys = psx_physical(address);
    if (std::any_of(hooks.begin(), hooks.end(),
                    [=](const PluginInstructionHook& other) { return other.address == phys; })) {
        return 0;
    }
    hooks.push_back({phys, word, callback, nullptr});
    return 1;
}

int psx_mod_register_memory_address_plugin(const char* id, uint32_t address, uint32_t word,
                                           PsxModMemoryAddress callback) {
    using namespace TessaruneV4;
    if (!is_load_or_store(word) || !id || !valid_mod_id(id) || !callback ||
        !is_instruction_in_ram(address)) {
        return 0;
    }
    auto& hooks = find_or_create(id).instruction_hooks;
    const uint32_t phys = psx_physical(address);
    if (std::any_of(hooks.begin(), hooks.end(), [=](const PluginInstructionHook& other) {
            return other.on_memory_address && other.address == phys && other.word == word;
        })) {
        return 0;
    }
    hooks.push_back({phys, word, nullptr, callback});
    return 1;
}

int psx_mod_register_function_override(const char* name, uint32_t address,
                                       int (*function)(CPUState* cpu), const uint32_t* guard_words,
                                       int guard_count, int cycles) {
    using namespace TessaruneV4;
    if (!name || !*name || psx_physical(address) == 0 || address % 4 != 0 || !function ||
        guard_count < 0 || guard_count > 4 || (guard_count > 0 && !guard_words) || cycles < -1) {
        return 0;
    }
    const std::string full(name);
    const size_t colon = full.find(':');
    if (colon == 0 || colon == full.size() - 1) {
        return 0;
    }
    auto& overrides = function_override_plugins();
    if (std::any_of(overrides.begin(), overrides.end(), [&](const FunctionOverridePlugin& other) {
            return other.name == full && other.address == address;
        })) {
        return 0;
    }
    FunctionOverridePlugin entry = {full, full.substr(0, colon), address, function,
                                    {},   guard_count,           cycles,  false};
    std::copy_n(guard_words, guard_count, entry.guard_words);
    if (valid_mod_id(entry.plugin_id)) {
        find_or_create(entry.plugin_id).override_marker = true;
    }
    overrides.push_back(entry);
    return 1;
}
