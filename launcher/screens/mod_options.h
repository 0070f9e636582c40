// What the mods page shows of one feature or package: its options with their editors, what is wrong
// with it, and who made it. Window thread.
#pragma once

#include <functional>
#include <optional>
#include <string>

#include "launcher/model.h"

// One row with the editor for its type. Returns the new value when the player has changed it.
// `choices` reads the choices of the option.
using ModChoices = std::function<bool(int index, BrannicLauncherCModChoice& choice)>;
std::optional<std::string> draw_mod_option(const BrannicLauncherCModOption& option,
                                           const ModChoices& choices);

void draw_mod_feature_option(LauncherModel& m, const BrannicLauncherCModFeature& feature,
                             const BrannicLauncherCModOption& option);
void draw_mod_feature_options(LauncherModel& m, const BrannicLauncherCModFeature& feature);

// A heading where the next option belongs to another group than the one before.
void draw_mod_option_group(std::string& group, const char* next, const char* unnamed);

void draw_mod_feature_diagnostics(const BrannicLauncherCModProvider* mods,
                                  const BrannicLauncherCModFeature& feature);

// Names in the text that have a link become one.
void draw_linkified_mod_author(const char* author, const BrannicLauncherCModAuthorLink* links,
                               int count);
void draw_mod_source(const char* name, const char* url);  // nothing without an address

// The value of an integer option as it is kept: inside its bounds, and on a step from the lowest.
int64_t snapped_mod_integer(const BrannicLauncherCModOption& option, int64_t value);
