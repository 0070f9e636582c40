#include "core/memory/mod_memory.h"

#include "core/memory/memory_bus.h"

uint8_t* psx_mod_arena_at(uint32_t, uint32_t) {
    return nullptr;
}

uint32_t psx_mod_memory_alloc(uint32_t, uint32_t) {
    return 0;
}

uint32_t psx_mod_gpu_dma_memory_alloc(uint32_t, uint32_t) {
    return 0;
}

uint32_t psx_gpu_packet_key(uint32_t address) {
    return address & g_psx_ram_mask & 0x7FFFFCu;
}

uint32_t psx_mod_gpu_dma_resolve_address(uint32_t address) {
    return psx_gpu_packet_key(address);
}

int psx_mod_gpu_dma_memory_contains(uint32_t, uint32_t) {
    return 0;
}

int psx_mod_memory_begin_session(int) {
    return 1;
}

int psx_mod_memory_reset_session() {
    return 1;
}

size_t psx_mod_memory_snapshot_bytes() {
    return 0;
}

uint32_t psx_mod_memory_layout_cookie() {
    return 0;
}

void psx_mod_memory_snapshot_write(void*) {}

int psx_mod_memory_snapshot_validate(const void*, size_t) {
    return 0;
}

int psx_mod_memory_snapshot_read(const void*, size_t) {
    return 0;
}

void render_pass_store(uint32_t, uint32_t, uint32_t) {}
