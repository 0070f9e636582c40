// What the environment says of matches to a launcher that another program has started. Main thread.
#pragma once

#include <optional>

#include "launcher/launcher_api.h"

// Why the match ended after which the game started this launcher.
inline constexpr char MATCH_END_VARIABLE[] = "BRANNIC_MATCH_END";

// A match that was arranged outside: no window opens, and the host settles it.
// Nothing when BRANNIC_NETPLAY_LAUNCH names no record; else the launcher's result. How it went
// stands in a file beside the record, too, for whoever started us.
std::optional<int> launcher_netplay_handover(BrannicLauncherCSettings* settings,
                                             const BrannicLauncherCGameInfo* game, const char* disc,
                                             char* disc_out, int disc_out_size);
