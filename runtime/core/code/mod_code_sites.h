// Guest instructions that game.toml names and mods switch: a register is capped just before one
// runs, or its 16-bit immediate gives way to a configured value. They act in interpreted code, so
// the functions that contain a live site are interpreted; the interpreter asks while the flags
// below are set. Emulation thread only.
#pragma once

#include <stdint.h>

#include "support/c_linkage.h"

PSX_C_BEGIN

#define DRAW_DISTANCE_SITES 256
#define MOD_IMMEDIATE_SITES 4096
#define MOD_IMMEDIATE_GROUPS 64
#define MOD_IMMEDIATE_VALUES 15

typedef struct DrawDistanceSite {
    uint32_t address;
    uint32_t word;  // the instruction expected there
    uint32_t reg;   // 1 to 31
    int32_t maximum;
} DrawDistanceSite;

typedef struct ModImmediateSite {
    uint32_t address;
    uint32_t word;
    uint32_t group;  // one selector drives all sites of a group
    uint32_t value_count;
    uint16_t values[MOD_IMMEDIATE_VALUES];
} ModImmediateSite;

// Start-up hands over the configured sites, once. Each returns how many it keeps.
int psx_draw_distance_set_clamp_sites(const DrawDistanceSite* sites, int count);
int psx_mod_immediate_set_sites(const ModImmediateSite* sites, int count);
int psx_draw_distance_clamp_site_count(void);
int psx_mod_immediate_site_count(void);

// The mods' switch for all clamps. Returns whether there are any.
int psx_mod_set_draw_distance_clamp(int on);
int psx_mod_draw_distance_clamp_enabled(void);

// At every session start nothing is selected. Mods select while they are activated, and offline
// only: `session_valid` is 0 once one tried to in a match.
void psx_mod_immediate_reset(void);
void psx_mod_immediate_begin_session(int online);
void psx_mod_immediate_begin_activation(void);
void psx_mod_immediate_end_activation(void);
int psx_mod_immediate_session_valid(void);

// Value 0 leaves a group's instructions alone, n selects the n-th value. 1 when it was taken and
// there are sites.
int psx_mod_set_immediate_selector(uint32_t group, uint32_t value);
uint32_t psx_mod_immediate_selector(uint32_t group);

// --- The interpreter's side ---

extern int g_psx_draw_distance_clamp_live;
extern int g_psx_mod_immediate_live;

const DrawDistanceSite* psx_draw_distance_clamp_find(uint32_t pc, uint32_t word);  // or null
uint32_t psx_mod_immediate_patch(uint32_t pc, uint32_t word);  // the word to execute

// --- Options that a game sets up in its RAM, and that the player had set otherwise ---

extern int g_psx_option_stores_live;

// The stores that set them up, by guest address, and what says the value to store instead.
typedef uint32_t (*PsxOptionStore)(uint32_t address, uint32_t value);
void psx_option_stores_set(const uint32_t* sites, int count, PsxOptionStore store);
uint32_t psx_option_store_at(uint32_t pc, uint32_t address, uint32_t value);

PSX_C_END
