// Generates the game's code from the player's disc and builds the program again, from the
// launcher's set-up. Main thread.
#pragma once

#include "launcher/launcher_api.h"

PSX_C_BEGIN

// Runs the set-up's own command-line switches, which end the process; returns when there are none.
void psx_game_codegen_forward_if_built(int argc, char** argv);

// Adds what the set-up can do to what the launcher offers.
void psx_game_codegen_setup_apply(BrannicLauncherCGameInfo* game);

// Starts the executable that was built, or ends the process. Does not return.
void psx_game_codegen_relaunch_or_exit(const char* executable) __attribute__((noreturn));

PSX_C_END
