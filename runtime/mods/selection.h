// What the player chose for one package, and how a package reads it: features that were never
// switched follow their default, options that were never set too.
#pragma once

#include <filesystem>
#include <functional>
#include <map>
#include <string>
#include <string_view>

#include "mods/package.h"

namespace TessaruneV4 {

struct ModFeatureSelection {
    bool enabled = false;
    bool enabled_set = false;                                // false: the feature's default holds
    std::map<std::string, std::string> values;               // by option id
    std::map<std::string, std::filesystem::path> resources;  // by resource id

    void set_enabled(bool on) {
        enabled = on;
        enabled_set = true;
    }
    bool operator==(const ModFeatureSelection&) const = default;
};

struct ModSelection {
    bool enabled = false;                                 // of a legacy package
    std::string version;                                  // empty: the highest that is installed
    std::map<std::string, std::string> values;            // of a legacy package, by option id
    std::map<std::string, ModFeatureSelection> features;  // of any other package

    bool operator==(const ModSelection&) const = default;
};

using ModSelections = std::map<std::string, ModSelection>;  // by package id
const ModSelection& selection_of(const ModSelections& selections, const std::string& package);

// By package id, then by version text: 1.10.0 stands before 1.9.0.
using ModCatalog = std::map<std::string, std::map<std::string, ModPackageRef>>;

// The version that the selection names; the highest one when it names none or that one is gone.
// Null only without any.
ModPackageRef find_selected(const ModCatalog& catalog, const std::string& package,
                            const ModSelection& selection);

// False also for a feature that the package doesn't have.
bool feature_enabled_under(const ModPackage& package, const ModSelection& selection,
                           std::string_view feature);
bool any_feature_enabled(const ModPackage& package, const ModSelection& selection);

// What the player chose for an option; null: nothing.
const std::string* stored_option_value(const ModSelection& selection, const ModFeature& feature,
                                       const std::string& option);

// The stored value while the option allows it, else the option's default; empty for an unknown
// option.
std::string effective_option_value(const ModPackage& package, const ModSelection& selection,
                                   const std::string& feature, const std::string& option);

bool conditions_match(const ModPackage& package, const ModSelection& selection,
                      const std::string& feature, const ModConditions& conditions);

// Where the values of options come from: a selection, or the defaults of the manifest.
using ModOptionValues = std::function<std::string(const std::string& option)>;

// Whether the options of an ORDERED_INTEGER constraint are in order; `reason` may be null.
bool constraint_satisfied(const ModPackage& package, const ModConstraint& constraint,
                          const ModOptionValues& values, std::string* reason);

// Whether all constraints of the package hold; the first that doesn't names its feature and the
// reason (either may be null). Those of features that are off always hold.
bool package_constraints_satisfied(const ModPackage& package, const ModSelection& selection,
                                   std::string* feature, std::string* reason);

// Switches on what the feature needs within its package, and what that needs. On failure the
// selection is half changed: work on a copy.
bool apply_feature_requirements(const ModPackage& package, ModSelection& selection,
                                const std::string& feature, std::string* error);

// Switches off every feature that lacks what it needs, and those that need it.
void cascade_unsatisfied_feature_requirements(const ModPackage& package, ModSelection& selection);

// What is bound to a resource, else its default inside the package, else `generated`.
std::filesystem::path effective_resource_path(const ModPackage& package,
                                              const ModSelection& selection,
                                              const std::string& feature,
                                              const std::string& resource,
                                              const std::filesystem::path& generated);

// "*" or nothing: any version. "^1.2.0": the same major number, and not lower. "<", "<=", ">" and
// ">=" compare; anything else must be the very same text.
bool version_satisfies(std::string_view version, std::string_view requirement);

}  // namespace TessaruneV4
