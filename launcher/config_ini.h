// The settings of consoles whose host keeps them in config.ini and leaves them to the launcher.
// Only the Super Nintendo's does; for every other one these functions do nothing. Window thread.
#pragma once

#include "launcher/launcher_api.h"

bool launcher_settings_supported(const BrannicLauncherCGameInfo& game);
void launcher_settings_load(BrannicLauncherCSettings& settings,
                            const BrannicLauncherCGameInfo& game);

// Writes what differs from the earlier settings.
void launcher_settings_save(const BrannicLauncherCSettings& settings,
                            const BrannicLauncherCSettings& earlier,
                            const BrannicLauncherCGameInfo& game);
