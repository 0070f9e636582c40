// The window before the game. Start-up calls it once on the main thread; it answers when the player
// has decided.
#pragma once

#include "launcher/launcher_api.h"

enum {
    LAUNCHER_PLAY = 0,
    LAUNCHER_CLOSED,
    LAUNCHER_NO_WINDOW,
    LAUNCHER_RELAUNCH,  // the program was rebuilt
    LAUNCHER_QUIT
};

PSX_C_BEGIN

// 1: SDL stays up when the window closes.
void brannic_launcher_set_preserve_sdl(int preserve);

// Returns LAUNCHER_...; `disc_out` then holds the chosen disc, empty for `disc`.
int brannic_launcher_run_window(const char* title, BrannicLauncherCSettings* settings,
                                const BrannicLauncherCGameInfo* game, const char* folder,
                                const char* disc, char* disc_out, int disc_out_size);

// The settings as that window first showed them, with what it made fit its own lists: where the
// returned ones differ, the player changed them.
void brannic_launcher_shown_settings(BrannicLauncherCSettings* settings);

// The executable that LAUNCHER_RELAUNCH speaks of. 0 when there is none.
int brannic_launcher_relaunch_exe(char* path, int size);

// Prints the time since the last mark and since the first one, when PSX_LAUNCHER_BOOT_TIMING or
// XJV_BOOT_TIMING asks for it.
void launcher_boot_timing_mark(const char* what);

// Every fixed text of the screens passes through here on its way to the player. There is one
// language so far.
const char* launcher_i18n_text(const char* text);
const char* launcher_i18n_language(void);

PSX_C_END
