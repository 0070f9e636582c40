// Where single instructions of the game compute with wider screen bounds, so that what stands
// beside the console's picture isn't cut off (the sites of enhance/widescreen_sites.h). The
// interpreter asks at the kinds of instruction that can be such a site, and only while there are
// any; translated code asks at the places that game.toml named when it was made. Emulation thread
// only.
#pragma once

#include <stdint.h>

#include "guest/cpu_state.h"
#include "support/c_linkage.h"

PSX_C_BEGIN

extern int g_interpreter_sites_live;
extern int g_sprite_functions_live;  // some of them are functions that draw sprites

// Each returns what takes the place of its last argument. The registers are still those before the
// instruction.
uint32_t interpreter_site_result(CPUState* cpu, uint32_t pc, uint32_t word, uint32_t result);
int interpreter_site_branch(CPUState* cpu, uint32_t pc, uint32_t word, int taken);
uint32_t interpreter_site_load(uint32_t pc, uint32_t word, uint32_t value);

// Before the instruction with which a function begins that draws a sprite.
void interpreter_site_entry(CPUState* cpu, uint32_t pc);

extern int g_translated_sites_live;  // while pictures may be wider than the console's

static inline uint32_t psx_site_result(CPUState* cpu, uint32_t pc, uint32_t word, uint32_t result) {
    return g_translated_sites_live ? interpreter_site_result(cpu, pc, word, result) : result;
}

static inline int psx_site_branch(CPUState* cpu, uint32_t pc, uint32_t word, int taken) {
    return g_translated_sites_live ? interpreter_site_branch(cpu, pc, word, taken) : taken;
}

static inline uint32_t psx_site_load(CPUState* cpu, uint32_t pc, uint32_t word, uint32_t value) {
    (void)cpu;
    return g_translated_sites_live ? interpreter_site_load(pc, word, value) : value;
}

static inline void psx_site_entry(CPUState* cpu, uint32_t pc) {
    if (g_translated_sites_live) {
        interpreter_site_entry(cpu, pc);
    }
}

PSX_C_END
