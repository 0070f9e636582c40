#include "core/mod_code_sites.h"

int g_psx_draw_distance_clamp_live = 0;
int g_psx_mod_immediate_live = 0;

const DrawDistanceSite* psx_draw_distance_clamp_find(uint32_t, uint32_t) {
    return nullptr;
}

uint32_t psx_mod_immediate_patch(uint32_t, uint32_t word) {
    return word;
}
