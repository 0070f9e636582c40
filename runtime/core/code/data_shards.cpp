#include "core/code/data_shards.h"

#include <cstdio>

void ds_init(const char*, const char*) {}

void ds_set_enabled(int) {}

int psx_datashard_enter(CPUState*, uint32_t) {
    return 0;
}

void psx_datashard_ret(CPUState*) {}

void ds_note_read(uint32_t, uint32_t) {}

void ds_note_write(uint32_t, uint32_t) {}

void ds_note_dma_write() {}

void ds_note_mmio() {}

void ds_note_thread_switch() {}

int ds_stats_json(char* buffer, int size) {
    return snprintf(buffer, size_t(size), "\"enabled\":0");
}
