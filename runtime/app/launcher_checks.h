// What the launcher asks of the host while its window is open: is this disc, this BIOS image, this
// memory card all right, and make it so. The launcher's C callbacks; answers are 1 or 0, texts go
// into the records. The checks run on the main thread, the two preparations on the job thread.
#pragma once

#include <string>

#include "launcher/launcher_api.h"

// What the checks must know of this run. Set before the window opens.
struct LauncherChecks {
    std::string program;  // path of this program
    std::string game_id;
    bool has_disc_crc = false;
    uint32_t disc_crc = 0;
    bool built_in_bios_allowed = true;
    bool can_regenerate = false;  // the program can be built again, with another BIOS in it
};

extern LauncherChecks g_launcher_checks;

int yx_disc_verify(const char* disc, BrannicLauncherCDiscVerify* out);
int yx_bios_verify(const char* bios, BrannicLauncherCBiosVerify* out);
int yx_memcard_inspect(const char* card, BrannicLauncherCMemcard* out);

// Builds the module that runs this BIOS image.
int yx_bios_prepare(const char* bios, char* error, int error_size, BrannicLauncherProgress progress,
                    void* progress_context);

// Makes a usable image of a dump with 2448 bytes a sector.
int yx_prepare_disc(const char* source, char* out, int out_size, char* error, int error_size);

// The folder that holds tools/prepare_disc.py; empty in an installed program.
std::string disc_tool_folder(const std::string& program);
