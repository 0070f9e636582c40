#include "core/mod_code_sites.h"

int g_psx_draw_distance_clamp_live = 0;
int g_psx_mod_immediate_live = 0;

const DrawDistanceSite* psx_draw_distance_clamp_find(uint32_t, uint32_t) {
    return nullptr;
}

uint32_t psx_mod_immediate_patch(uint32_t, uint32_t word) {
    return word;
}

void psx_draw_distance_set_clamp_sites(const DrawDistanceSite*, int) {}
void psx_mod_immediate_set_sites(const ModImmediateSite*, int) {}
void psx_mod_set_draw_distance_clamp(int) {}
void psx_mod_immediate_begin_session(int) {}

int psx_mod_immediate_session_valid() {
    return 1;
}
