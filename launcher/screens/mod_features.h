// The features of the installed mods: which of them the launcher shows, in which order, and how
// they are switched. The mods page, the dashboard's quick list and netplay's dialogs share this;
// nothing is kept between frames. Window thread.
#pragma once

#include <string>
#include <vector>

#include "launcher/model.h"

struct ListedModFeature {
    int index;  // at the provider
    BrannicLauncherCModFeature feature;
};

// The provider knows features, not just whole packages.
bool mods_have_features(const BrannicLauncherCModProvider* mods);

// Hidden features are left alone by everything that acts on all features.
bool launcher_mod_feature_concealed(const BrannicLauncherCModProvider* mods,
                                    const BrannicLauncherCModFeature& feature);
bool launcher_mod_feature_listed(const BrannicLauncherCModProvider* mods,
                                 const BrannicLauncherCModFeature& feature);
bool launcher_mod_package_listed(const BrannicLauncherCModProvider* mods,
                                 const BrannicLauncherCModPackage& package);
int launcher_mod_listed_feature_count(const BrannicLauncherCModProvider* mods);

// All that are listed, by group and name. Valid until the next call: the records are large.
using ListedModFeatures = std::vector<const ListedModFeature*>;
ListedModFeatures listed_mod_features(const BrannicLauncherCModProvider* mods);

// What is wrong with mods, from this severity on.
std::vector<BrannicLauncherCModDiagnostic> mod_problems(const BrannicLauncherCModProvider* mods,
                                                        int severity);

// Switches a feature, and asks for files that it lacks. False when it stays as it was.
bool change_mod_feature(LauncherModel& m, const BrannicLauncherCModFeature& feature, bool enabled);

// ---- Operations on mods: their result stands in mod_status, which the window's foot shows ----

std::string mod_error(const LauncherModel& m);  // why the last one failed
void mod_note_error(LauncherModel& m);
void mod_selection_changed(LauncherModel& m);  // what depends on it is looked at again
void install_mod_package(LauncherModel& m, const char* archive);
void pick_mod_package(LauncherModel& m);
void drop_mod_package(LauncherModel& m, const char* file);  // other files are left alone
std::string mod_package_extension(const LauncherModel& m);

void draw_mod_features(LauncherModel& m);

// The dashboard's list of the features that the player wants at hand.
void draw_quick_mods(LauncherModel& m);
