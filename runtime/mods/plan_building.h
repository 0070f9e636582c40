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

// Of a plan that is complete otherwise.
void add_fingerprints(const PlanContext& context, const std::string& disc_sha256,
                      ModResolution& plan);

// Whether an entry of a package applies under the selection.
template <typename Entry>
bool entry_applies(const ModPackage& package, const ModSelection& selection, const Entry& entry) {
    return feature_enabled_under(package, selection, entry.feature) &&
           conditions_match(package, selection, entry.feature, entry.conditions);
}

}  // namespace TessaruneV4
