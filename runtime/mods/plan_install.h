// Between a plan and the game: checking it against the player's disc, making it the one in force,
// and knowing whether two machines run the same. For the files of this folder only.
#pragma once

#include <filesystem>
#include <string>
#include <vector>

#include "mods/plan.h"

namespace TessaruneV4 {

// Makes the plan the committed one, or changes nothing: the reason then stands in `last_error`,
// too. `for_match`: the others must have the same.
bool install_plan(ModResolution plan, bool for_match, std::string* error);

// Commits what the player has switched on, without what is at fault, and keeps the selection for
// the next run. `known`: what was found before. False only when the player cancels.
bool install_own_selection(ModProblems known, std::string* error);

// False, with the reasons.
bool refuse_plan(const std::string& reason, std::string* error);
bool refuse_plan(const ModProblems& problems, std::string* error);

// The running game is not what a write of the plan expects: the player learns which mod it was.
void tell_guard_failed(const ModResolution::Write& write);

// Derived discs that no installed package can make any more go, and what killed builds left.
void drop_unused_discs();

// An empty plan in force: nothing of any mod is left.
void drop_plan();

// Makes it the player's disc, with the SHA-256 of what is on it; none, and false with a reason,
// when it cannot be read.
bool measure_disc(const std::filesystem::path& disc, std::string* error);

// Tells the launcher how far a commit got. False: the player has had enough.
bool preparation_continues(float fraction, const std::string& text, std::string* error);

// ---- Matches ----

bool netplay_resources_verified(const std::vector<ModResolution::Resource>& resources,
                                std::string* error);

// The fingerprint of the plan that this machine would commit for the disc; empty when it cannot
// prove every byte of it.
std::string mod_runtime_plan_fingerprint_portable(const std::filesystem::path& disc,
                                                  std::string* error);

bool mod_runtime_verify_session_plan_fp(std::string* error);
void mod_runtime_set_session_plan_fp(const std::string& fingerprint);
void forget_local_selection();  // that a match has put aside

// The netplay profile's feature alone, where the game has one that lives with matches.
class ModPackageManager;
ModPackageManager title_loading_selection(const ModPackageManager& catalog);

}  // namespace TessaruneV4
