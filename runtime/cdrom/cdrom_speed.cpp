#include "cdrom/cdrom_speed.h"

void cdrom_set_speed(int) {}
void cdrom_set_game_speed(int) {}
void cdrom_notify_game_started(void) {}
void cdrom_set_instant_rate(int) {}
int cdrom_get_instant_rate(void) {
    return 32;
}
void cdrom_register_warm_route(int, const uint32_t*, int, int) {}
void cdrom_warm_route_set_enabled(bool) {}
int cdrom_warm_route_stats_json(char*, size_t) {
    return 0;
}
void cdrom_accelerate_after_savestate(void) {}
void cdrom_savestate_boost_vblank(void) {}
int cdrom_savestate_boost_vblanks_remaining(void) {
    return 0;
}
bool cdrom_savestate_cd_wait_active(void) {
    return false;
}
bool cdrom_resident_complete_read(uint32_t, uint32_t, const uint8_t*, bool (*)(void*), void*) {
    return false;
}
bool cdrom_resident_feed_sector(uint32_t, const uint8_t*) {
    return false;
}
