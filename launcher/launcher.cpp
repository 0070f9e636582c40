#include "launcher/launcher.h"

void brannic_launcher_set_preserve_sdl(int) {}

int brannic_launcher_run_window(const char*, BrannicLauncherCSettings*,
                                const BrannicLauncherCGameInfo*, const char*, const char*,
                                char* disc_out, int disc_out_size) {
    if (disc_out && disc_out_size > 0) {
        *disc_out = 0;
    }
    return LAUNCHER_NO_WINDOW;
}

void launcher_boot_timing_mark(const char*) {}

int brannic_launcher_relaunch_exe(char*, int) {
    return 0;
}

const char* launcher_i18n_text(const char* text) {
    return text ? text : "";
}
const char* launcher_i18n_language(void) {
    return "en";
}
