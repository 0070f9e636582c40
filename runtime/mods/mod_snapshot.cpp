#include "mods/mod_snapshot.h"

int psx_mod_snapshot_ready() {
    return 1;
}
uint32_t psx_mod_snapshot_layout_cookie() {
    return 0;
}
int psx_mod_snapshot_layout_cookie_matches(uint32_t cookie) {
    return cookie == 0;
}

int psx_mod_snapshot_capture(uint8_t** block, uint32_t* size) {
    *block = nullptr;
    *size = 0;
    return 1;
}

int psx_mod_snapshot_validate(const uint8_t*, uint32_t) {
    return 0;
}
int psx_mod_snapshot_read(const uint8_t*, uint32_t) {
    return 0;
}
void psx_mod_snapshot_notify_loaded(const uint8_t*, uint32_t) {}
void mod_runtime_on_savestate_loaded() {}
