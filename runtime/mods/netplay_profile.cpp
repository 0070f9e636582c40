#include "mods/netplay_profile.h"

const PSXModNetplayProfile* psx_mod_netplay_profile() {
    return nullptr;
}
int psx_mod_netplay_is_active() {
    return 0;
}
uint32_t psx_mod_netplay_aspect() {
    return 0;
}
int psx_mod_netplay_rollback_supported() {
    return 1;
}
int psx_mod_netplay_savestates_supported() {
    return 1;
}
int psx_mod_netplay_requires_texture_banks() {
    return 0;
}
int psx_mod_netplay_renderer_allowed(int) {
    return 1;
}
int psx_mod_netplay_has_state_digest() {
    return 0;
}
uint32_t psx_mod_netplay_state_digest() {
    return 0;
}
