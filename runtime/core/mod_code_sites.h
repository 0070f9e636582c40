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

#define MOD_IMMEDIATE_GROUPS 64
#define MOD_IMMEDIATE_VALUES 15

typedef struct ModImmediateSite {
    uint32_t address;
    uint32_t word;
    uint32_t group;  // one selector drives all sites of a group
    uint32_t value_count;
    uint16_t values[MOD_IMMEDIATE_VALUES];
} ModImmediateSite;

// Start-up hands over the configured sites, once.
void psx_draw_distance_set_clamp_sites(const DrawDistanceSite* sites, int count);
void psx_mod_immediate_set_sites(const ModImmediateSite* sites, int count);

// At every session start: no mod has switched anything. Immediates may only be chosen offline;
// afterwards `session_valid` is 0 when a mod tried to in a match.
void psx_mod_set_draw_distance_clamp(int on);
void psx_mod_immediate_begin_session(int online);
int psx_mod_immediate_session_valid(void);

extern int g_psx_draw_distance_clamp_live;
extern int g_psx_mod_immediate_live;

const DrawDistanceSite* psx_draw_distance_clamp_find(uint32_t pc, uint32_t word);
uint32_t psx_mod_immediate_patch(uint32_t pc, uint32_t word);  // the word to execute

PSX_C_END
