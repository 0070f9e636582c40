// Runs the game's own "how many VBlanks so far" function natively, with the time and the stores of
// the original, and shortens its waiting while the disc is being read. Start-up arms it from the
// game's configuration; the dispatch of compiled game code offers every entry. Emulation thread
// only.
#pragma once

#include <stdint.h>

#include "guest/cpu_state.h"
#include "support/c_linkage.h"

#define VSYNC_HORIZON_SITES 48

PSX_C_BEGIN

extern uint32_t g_vsync_query_function;  // guest address of the function; 0 while not armed

int psx_vsync_query_hle_run(CPUState* cpu);

// 1: done, cpu->pc tells where to go on. 0: run the compiled function.
static inline int psx_vsync_query_hle_try(CPUState* cpu, uint32_t pc) {
    return pc == g_vsync_query_function && pc != 0 && psx_vsync_query_hle_run(cpu);
}

// Guest addresses of the function and of the variables that it reads.
void psx_vsync_query_hle_configure(uint32_t function, uint32_t counter, uint32_t gpustat_pointer,
                                   uint32_t timer1_pointer, uint32_t timer1_cache);

void psx_vsync_query_hle_resync_after_restore(void);

void psx_vsync_query_hle_set_enabled(int on);
void psx_vsync_query_hle_set_horizon_enabled(int on);
void psx_vsync_query_hle_set_extra_horizon_enabled(int on);
void psx_vsync_query_hle_set_horizon_any(int on);  // every caller may be shortened

// Return addresses of waiting loops that may be shortened; at most 48 of each kind.
void psx_vsync_query_hle_add_event_horizon_site(uint32_t return_address);
void psx_vsync_query_hle_add_extra_event_horizon_site(uint32_t return_address);

int psx_vsync_query_hle_stats_json(char* buffer, int size);  // members without braces
void psx_vsync_query_hle_horizon_totals(uint64_t* hits, uint64_t* cycles);  // may be null

PSX_C_END
