#include "mods/mod_options.h"

int psx_mod_option_live_capable(const char*, const char*) {
    return 0;
}
int psx_mod_option_live_host_only(const char*, const char*) {
    return 0;
}
int psx_mod_feature_enable(const char*, const char*, int) {
    return 0;
}
int psx_mod_feature_set_option(const char*, const char*, const char*, const char*) {
    return 0;
}
int psx_mod_set_option_live(const char*, const char*, const char*, const char*) {
    return 0;
}

int psx_mod_option_value(const char*, const char*, const char*, char* value, uint32_t capacity) {
    if (value && capacity) {
        *value = 0;
    }
    return 0;
}

int psx_mod_save_selection() {
    return 0;
}
void mod_runtime_note_vsync_forced_off() {}
