// Puts the player's choice of mods in force before the game starts. Window thread.
#pragma once

#include "launcher/model.h"

// False: the game cannot start, and mod_status says why.
bool mod_commit_launch(LauncherModel& m);
