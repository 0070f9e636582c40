// The mods of one run: start-up opens the folder of packages, commits the player's selection for
// the disc, and activates its plugins before the console is brought up. Emulation thread, except
// for the commit, which the launcher runs on its job thread.
#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <string>
#include <vector>

#include "launcher/launcher_api.h"
#include "support/c_linkage.h"

namespace TessaruneV4 {

// Opens the packages in `root`. `entry` is where the game's executable starts, which is when
// changes to it are applied. False with the reason when mods cannot be used in this run.
bool mod_runtime_initialize(const std::filesystem::path& root, const std::string& game_id,
                            uint32_t entry, const std::filesystem::path& executable,
                            std::string* error);

// Commits the selection for the disc; `persist` also writes it down. False: the game must not
// start.
bool mod_runtime_commit(const std::filesystem::path& disc, std::string* error, bool persist);

using ModProgress = std::function<void(const char* text, int percent)>;
void mod_runtime_set_progress_hook(ModProgress hook);

// For games on several discs: which image is in the drive, and its number from 1. Null: none.
void mod_runtime_set_mounted_disc_resolver(const char* (*path)(), int (*number)());

// The disc to boot in place of the player's; empty: his own.
std::filesystem::path mod_runtime_effective_disc_path();

// The part of the save-state scope that names the mods; empty without any.
bool mod_runtime_savestate_scope(std::string* scope, std::string* error);

std::string mod_runtime_session_plan_fp();  // what the sides of a match compare
bool mod_runtime_netplay_view_active();
void mod_runtime_end_netplay();
void mod_runtime_set_netplay_lobby_view(bool on);

void mod_runtime_set_netplay_content_negotiation(bool on);  // matches agree on the disc's content
void mod_runtime_set_hide_hidden_features(bool on);         // from the launcher's lists

// What the launcher's mod screens call; null: the launcher has no mod screens.
const BrannicLauncherCModProvider* mod_runtime_launcher_provider();

// Plugins compiled into the program that no package names, and what was wrong with the manifests.
struct ModPluginAudit {
    std::vector<std::string> undeclared;
    std::vector<std::string> declared;
    std::vector<std::string> errors;
    uint32_t manifests_read = 0;
};

ModPluginAudit mod_audit_registered_plugins(const std::vector<std::filesystem::path>& manifests);
std::vector<std::string> mod_registered_plugin_ids();

}  // namespace TessaruneV4

PSX_C_BEGIN

void mod_runtime_activate_plugins(void);
const char* mod_runtime_activation_error(void);  // null: all went well

PSX_C_END
