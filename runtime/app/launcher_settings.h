// The player's settings on their way to the launcher's window and back. Main thread.
#pragma once

#include "app/launch_state.h"
#include "launcher/launcher_api.h"
#include "settings/settings_files.h"

// Which settings the launcher shows.
void offer_settings(BrannicLauncherCGameInfo& record);

// What is in force now, in the launcher's form. `kept` holds what only settings.toml knows.
BrannicLauncherCSettings settings_for_launcher(const LaunchState& launch,
                                               const TessaruneV4::SettingsLayer& kept);

// Puts what the player decided into `settings`, to be saved, and at once into volume and gamepads.
void take_launcher_settings(const BrannicLauncherCSettings& chosen, LaunchState& launch,
                            TessaruneV4::SettingsLayer& settings);
