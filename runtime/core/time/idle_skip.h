// Waiting loops that repeat with the same registers and the same cycles are not run to their end:
// guest time jumps by whole rounds to the next event that could interrupt them. Off unless start-up
// or PSX_IDLE_SKIP switches it on. The interrupt check calls it at every pass without an interrupt.
// Emulation thread only.
#pragma once

#include <stdint.h>

#include "guest/cpu_state.h"

#define PSX_IDLE_COUNTER_SITES 16

extern int g_idle_skip_enabled;   // -1: PSX_IDLE_SKIP decides at the first check
extern int g_idle_skip_ext;       // the same for counters in memory, PSX_IDLE_SKIP_EXT
extern int g_idle_note_suppress;  // while positive nothing is skipped

int psx_idle_skip_is_enabled(void);
void psx_idle_note_check(CPUState* cpu, uint32_t pc);

// The guest cycle up to which checks tell it nothing: 0 while it follows the guest, the end of time
// while it is off.
uint64_t psx_idle_skip_looks_away_until(void);

// Check points whose loops may count in memory; at most 16.
void psx_idle_skip_set_store_counter_sites(const uint32_t* sites, int count);
void psx_idle_skip_set_audited_only(int on);  // consider no other loops

// How a counter in memory is written, and how the last store is known (see
// core/memory/memory_bus.h).
void psx_idle_skip_set_host_writer(void (*write)(uint32_t address, uint32_t value));
void psx_idle_skip_set_store_tracker(int32_t* tracking, const uint32_t* address,
                                     const uint32_t* value);

void psx_idle_skip_reset(void);  // after a state load

extern uint64_t g_idle_skip_count, g_idle_skip_cycles;
extern uint32_t g_idle_skip_last_pc, g_idle_skip_last_quantum;
