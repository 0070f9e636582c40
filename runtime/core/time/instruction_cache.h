// The console's 4 KiB instruction cache, for timing only: which guest words are cached, and what a
// miss costs. The interpreter asks for every fetch; generated code runs as if all of it were
// cached. Stores made while the cache is isolated end here. Emulation thread only.
#pragma once

#include <stdint.h>

#include "guest/cpu_state.h"
#include "support/c_linkage.h"

#define PSX_ICACHE_SLOTS 1024u

PSX_C_BEGIN

// One tag for each word slot. A valid one is the word's guest address; an invalid one has a low bit
// set. These are also section 16 of a save state.
extern uint32_t g_psx_icache_tv[PSX_ICACHE_SLOTS];
extern uint32_t g_psx_icache_changes;  // advances when any of them may have changed

void psx_icache_reset(void);  // nothing is cached; reads PSX_ICACHE the first time
int psx_icache_enabled(void);

void psx_icache_fetch_miss(CPUState* cpu, uint32_t pc);
void psx_icache_fill(uint32_t pc);                        // the same without the time
void psx_icache_charge_miss(CPUState* cpu, uint32_t pc);  // and nothing but the time

// Charges the refill when the word at `pc` is not cached.
static inline void psx_icache_fetch(CPUState* cpu, uint32_t pc) {
    if (g_psx_icache_tv[(pc >> 2) & (PSX_ICACHE_SLOTS - 1)] != pc) {
        psx_icache_fetch_miss(cpu, pc);
    }
}

// A store with the cache isolated, under the bus's cache control register.
void psx_icache_isc_store(uint32_t cache_control, uint32_t address, uint32_t value);

// Around a replay of recorded guest code: it starts from the tags of the recording's begin, and the
// real ones come back after it. The first two return 0 when out of turn.
int psx_icache_shadow_record_begin(void);
int psx_icache_shadow_replay_begin(void);
void psx_icache_shadow_replay_end(void);
void psx_icache_shadow_abort(void);

PSX_C_END
