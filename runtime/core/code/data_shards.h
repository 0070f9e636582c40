// Data shards remember what a guest function read, wrote and returned, and replace a later call
// with the same inputs by its outputs. Off in this program: nothing starts a recording, and the
// memory bus tests g_ds_recording (core/time/fast_path_gates.h) before it reports anything here.
// Emulation thread only.
#pragma once

#include <stdint.h>

#include "guest/cpu_state.h"
#include "support/c_linkage.h"

PSX_C_BEGIN

void ds_init(const char* cache_root, const char* game);
void ds_set_enabled(int on);

// At a guest function's entry and return. 1: the call was replaced, cpu->pc is its return address.
int psx_datashard_enter(CPUState* cpu, uint32_t key);
void psx_datashard_ret(CPUState* cpu);

void ds_note_read(uint32_t address, uint32_t width);
void ds_note_write(uint32_t address, uint32_t width);
void ds_note_dma_write(void);
void ds_note_mmio(void);
void ds_note_thread_switch(void);

int ds_stats_json(char* buffer, int size);  // members without braces

PSX_C_END
