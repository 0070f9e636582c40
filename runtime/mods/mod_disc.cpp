#include "mods/mod_disc.h"

void mod_runtime_enable_disc_patches() {}
void mod_runtime_patch_disc_sector(uint32_t, int, uint8_t*, uint32_t) {}
uint32_t mod_runtime_disc_extent_start() {
    return 0;
}
uint32_t mod_runtime_disc_sector_count(uint32_t image_sectors) {
    return image_sectors;
}
int mod_runtime_read_disc_extent(uint32_t, int, uint8_t*, int) {
    return 0;
}
int mod_runtime_cdda_track_count() {
    return 0;
}
uint32_t mod_runtime_cdda_track_start(int) {
    return 0;
}
int mod_runtime_read_cdda_sector(uint32_t, uint8_t*, int, uint32_t*) {
    return 0;
}

int mod_runtime_disc_request(int* allowed) {
    if (allowed) {
        *allowed = 0;
    }
    return 0;
}
