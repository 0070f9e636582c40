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

// Puts what the player changed since `shown` into `settings`; what he left alone stays as it is
// there.
void take_launcher_settings(const BrannicLauncherCSettings& chosen,
                            const BrannicLauncherCSettings& shown, const LaunchState& launch,
                            TessaruneV4::SettingsLayer& settings);
