// A match that was arranged outside: the environment names its record, no window opens, and the
// host settles it. Main thread.
#pragma once

#include <optional>

#include "launcher/launcher_api.h"

// Nothing when BRANNIC_NETPLAY_LAUNCH names no record; else the launcher's result. How it went
// stands in a file beside the record, too, for whoever started us.
std::optional<int> launcher_netplay_handover(BrannicLauncherCSettings* settings,
                                             const BrannicLauncherCGameInfo* game, const char* disc,
                                             char* disc_out, int disc_out_size);
