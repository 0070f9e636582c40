// Makes the game's code from the player's disc and builds the program with it, on the player's own
// machine: the launcher offers what is set up here, the recompiler and the build tools do the work,
// and the program that they made takes this one's place. Main thread, unless said otherwise.
#pragma once

#include "launcher/launcher_api.h"

// How this run was started, for the program that replaces it. Texts may be empty.
typedef struct CodegenHostStart {
    const char* program;      // the name under which its files are found, see settings/folders.h
    const char* game_config;  // named on the command line, for the disc below
    const char* disc;
} CodegenHostStart;

// With `--setup-selfcheck` among the arguments: prints how far this installation is set up, and
// ends the process with status 0 (complete), 2 (the game's sources are missing) or 1 (no project).
void psx_game_codegen_forward_if_built(int argc, char** argv);

// Adds what the set-up can do to what the launcher offers. The texts and lists that the record then
// points to stay until the next call.
void psx_game_codegen_setup_apply(BrannicLauncherCGameInfo* game, const CodegenHostStart* start);

// Remembers the disc and the BIOS for the executable that was built, and starts it in place of this
// program, with its launcher open. Ends the process with status 1 when that can't be.
void psx_game_codegen_relaunch_or_exit(const char* disc, const char* executable)
    __attribute__((noreturn));
