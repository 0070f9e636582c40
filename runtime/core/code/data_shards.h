// Data shards remember what a guest function read, wrote and returned, and replace a later call
// with the same inputs by its outputs. The recompiler places the two hooks into the functions that
// `data_shards.funcs` of game.toml names; the debug server switches the rest on. Shards live as
// long as the process; each is also written to a file, for looking at. Emulation thread only.
#pragma once

#include <stdint.h>

#include "guest/cpu_state.h"
#include "support/c_linkage.h"

PSX_C_BEGIN

// Files go to CACHE_ROOT/GAME/datashards. Without a root there are none.
void ds_init(const char* cache_root, const char* game);
void ds_set_enabled(int on);

// At a guest function's entry and return. 1: the call was replaced, cpu->pc tells where to go on.
int psx_datashard_enter(CPUState* cpu, uint32_t key);
void psx_datashard_ret(CPUState* cpu);

// The memory bus reports here while a call is recorded (g_ds_recording,
// core/time/fast_path_gates.h).
void ds_note_read(uint32_t address, uint32_t width);  // before the read
void ds_note_write(uint32_t address, uint32_t width);
void ds_note_dma_write(void);
void ds_note_mmio(void);
void ds_note_thread_switch(void);

int ds_stats_json(char* buffer, int size);  // members without braces

PSX_C_END
