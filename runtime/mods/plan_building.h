// The steps in which a selection becomes a plan. Each appends to the plan, and to its problems
// where something is wrong; none gives up at the first fault. For the files of this folder only.
#pragma once

#include <map>
#include <string>

#include "mods/plan.h"

namespace TessaruneV4 {

class ModPackageManager;

// What all packages of the plan share while it is built.
struct PlanContext {
    const ModPackageManager& manager;
    const std::map<std::string, ModPackageRef>& active;
    const ModSelections& selections;
    bool skip_prepared_media;

    const ModSelection& selection_of(const std::string& package) const {
        return TessaruneV4::selection_of(selections, package);
    }
};

void build_derived_discs(const PlanContext& context, const ModPackage& package,
                         ModResolution& plan);
void build_writes(const PlanContext& context, const ModPackage& package, ModResolution& plan);
void build_overlays(const PlanContext& context, const ModPackage& package, ModResolution& plan);
void build_plugins(const PlanContext& context, const ModPackage& package, ModResolution& plan);
void build_resources(const PlanContext& context, const ModPackage& package, ModResolution& plan);

// Finds what packages disagree about. Of equal entries one is left.
void check_plan_conflicts(ModResolution& plan);

// `former`: as it was until the mods that come with the program said what only the host sees.
std::string plan_fingerprint(const PlanContext& context, const ModResolution& plan,
                             const std::string& disc_sha256, bool former = false);

// Whether the plan has saved states of its own.
bool isolates_states(const ModResolution& plan);

// Whether an entry of a package applies under the selection.
template <typename Entry>
bool entry_applies(const ModPackage& package, const ModSelection& selection, const Entry& entry) {
    return feature_enabled_under(package, selection, entry.feature) &&
           conditions_match(package, selection, entry.feature, entry.conditions);
}

}  // namespace TessaruneV4
