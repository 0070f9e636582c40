// Files and folders that a mod's feature needs from the player: shown with the feature, and asked
// for when it is switched on. Window thread.
#pragma once

#include <string>

#include "launcher/model.h"

void draw_mod_files(LauncherModel& m, const BrannicLauncherCModFeature& feature);
void draw_mod_file(LauncherModel& m, const std::string& package, const std::string& feature,
                   const BrannicLauncherCModResource& resource);

// Asks for each required file that is missing, one after the other, from this one on. The player
// ends the row by cancelling.
void prompt_missing_mod_resources(LauncherModel& m, const std::string& package,
                                  const std::string& feature, int first);

// The folder as an address that the desktop opens. False with the reason.
bool launcher_directory_url(const std::string& path, std::string& url, std::string& error);
