// Guest instructions that game.toml names and mods switch: a register may be capped just before one
// runs, or its 16-bit immediate replaced by a configured value. Only interpreted code has them.
// No site is live in this program yet. Emulation thread only.
#pragma once

#include <stdint.h>

#include "support/c_linkage.h"

PSX_C_BEGIN

typedef struct DrawDistanceSite {
    uint32_t address;  // physical
    uint32_t word;     // the instruction expected there
    uint32_t reg;      // 1 to 31
    int32_t maximum;
} DrawDistanceSite;

extern int g_psx_draw_distance_clamp_live;
extern int g_psx_mod_immediate_live;

const DrawDistanceSite* psx_draw_distance_clamp_find(uint32_t pc, uint32_t word);
uint32_t psx_mod_immediate_patch(uint32_t pc, uint32_t word);  // the word to execute

PSX_C_END
