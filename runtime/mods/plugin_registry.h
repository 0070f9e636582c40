// What plugins registered under their ids, before `main` or later; nothing is ever taken back.
// Plugin activation arms what the session's plan names. Emulation thread, but for the reads of a
// commit that the launcher runs while nobody registers.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "mods/plugin_api.h"

namespace TessaruneV4 {

// One of the two callbacks is set, here and below.
struct PluginFunctionHook {
    uint32_t address;
    PsxModFunctionEntry entry;
    PsxModFunctionFilter filter;
};

struct PluginInstructionHook {
    uint32_t address;  // physical
    uint32_t word;     // which must stand there
    PsxModInstruction on_instruction;
    PsxModMemoryAddress on_memory_address;
};

struct RegisteredPlugin {
    PsxModCallback savestate = nullptr;
    PsxModCallback activation = nullptr;
    PsxModCallback session_reset = nullptr;
    PsxModCallback vblank = nullptr;
    PsxModPcm pcm = nullptr;
    PsxModOptionChanged option_changed = nullptr;  // the last registration counts
    std::vector<PluginFunctionHook> function_hooks;
    std::vector<PluginFunctionHook> guest_functions;  // physical addresses
    std::vector<PluginInstructionHook> instruction_hooks;
    bool override_marker = false;  // has function overrides

    bool has_callbacks() const;  // of any kind but overrides
};

struct FunctionOverridePlugin {
    std::string name;
    std::string plugin_id;
    uint32_t address;
    int (*function)(CPUState* cpu);
    uint32_t guard_words[4];
    int guard_count;
    int cycle_cost;
    bool armed;
};

const RegisteredPlugin* mod_registered_plugin(std::string_view id);  // null: unknown
bool mod_plugin_registered(std::string_view id);
std::vector<std::string> mod_registered_plugin_ids();  // those with callbacks, sorted

// In order of registration.
std::vector<FunctionOverridePlugin>& function_override_plugins();

void disarm_overrides();
void mod_reset_plugin_sessions();  // every plugin's session-reset callback
void mod_clear_plugins_for_tests();

}  // namespace TessaruneV4
