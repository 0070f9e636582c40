// What the player chose for one package, and how a package reads it: features that were never
// switched follow their default, options that were never set too.
#pragma once

#include <filesystem>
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
};

struct ModSelection {
    bool enabled = false;                                 // of a legacy package
    std::string version;                                  // empty: the highest that is installed
    std::map<std::string, std::string> values;            // of a legacy package, by option id
    std::map<std::string, ModFeatureSelection> features;  // of any other package
};

using ModSelections = std::map<std::string, ModSelection>;  // by package id

// False also for a feature that the package doesn't have.
bool feature_enabled_under(const ModPackage& package, const ModSelection& selection,
                           std::string_view feature);

// The stored value, else the option's default; empty for an unknown option.
std::string effective_option_value(const ModPackage& package, const ModSelection& selection,
                                   const std::string& feature, const std::string& option);

bool conditions_match(const ModPackage& package, const ModSelection& selection,
                      const std::string& feature, const ModConditions& conditions);

// "*" or nothing: any version. "^1.2.0": the same major number, and not lower. "<", "<=", ">" and
// ">=" compare; anything else must be the very same text.
bool version_satisfies(std::string_view version, std::string_view requirement);

}  // namespace TessaruneV4
