// Guest memory for plugins. While a match runs, plugins that only add to the own picture and sound
// read without side effects, and what they write is dropped.
#include "core/code/code_coherence.h"
#include "core/code/function_trace.h"
#include "core/memory/memory_bus.h"
#include "core/memory/mod_memory.h"
#include "gpu/dma.h"
#include "gpu/gpu_ports.h"
#include "mods/plugin_calls.h"
#include "support/bytes.h"

namespace {

// 0 where there is no memory.
uint32_t peek(uint32_t address) {
    uint32_t word = 0;
    psx_peek_word(address & ~3u, &word);
    return word;
}

GpuDisplayInfo display() {
    GpuDisplayInfo info = {};
    gpu_get_display_info(&info);
    return info;
}

}  // namespace

using TessaruneV4::plugin_writes_blocked;

uint32_t psx_mod_read_byte(uint32_t address) {
    return psx_mod_host_output_scope() ? peek(address) >> (8 * (address & 3)) & 0xFF
                                       : psx_read_byte(address);
}
uint32_t psx_mod_read_half(uint32_t address) {
    return psx_mod_host_output_scope() ? peek(address) >> (8 * (address & 2)) & 0xFFFF
                                       : psx_read_half(address);
}
uint32_t psx_mod_read_word(uint32_t address) {
    return psx_mod_host_output_scope() ? peek(address) : psx_read_word(address);
}

void psx_mod_write_byte(uint32_t address, uint32_t value) {
    if (!plugin_writes_blocked()) {
        psx_host_write_byte(address, value);
    }
}
void psx_mod_write_half(uint32_t address, uint32_t value) {
    if (!plugin_writes_blocked()) {
        psx_host_write_half(address, value);
    }
}
void psx_mod_write_word(uint32_t address, uint32_t value) {
    if (!plugin_writes_blocked()) {
        psx_host_write_word(address, value);
    }
}

void psx_mod_write_code_word(uint32_t address, uint32_t value) {
    if (!plugin_writes_blocked()) {
        psx_host_write_word(address, value);
        dirty_ram_mark_executable_range(psx_physical(address), 4);
    }
}

int psx_mod_host_write_ram(uint32_t address, const void* bytes, uint32_t length) {
    const uint32_t phys = psx_physical(address);
    const bool in_ram = phys < g_psx_ram_size && length <= g_psx_ram_size - phys;
    if (psx_mod_host_output_scope() || (!bytes && length > 0) || address >= PSX_KSEG2 ||
        (!in_ram && !psx_mod_arena_at(phys, length))) {
        return 0;
    }
    const uint8_t* from = static_cast<const uint8_t*>(bytes);
    while (length > 0) {
        if (address % 4 == 0 && length >= 4) {
            psx_host_write_word(address, load_le<uint32_t>(from));
            address += 4, from += 4, length -= 4;
        } else {
            psx_host_write_byte(address, *from);
            address += 1, from += 1, length -= 1;
        }
    }
    return 1;
}

int psx_mod_dma_write_ram(uint32_t address, const void* data, uint32_t length, int32_t sector) {
    return !psx_mod_host_output_scope() && dma_host_cdrom_write(address, data, length, sector);
}

uint32_t psx_mod_alloc_guest_memory(uint32_t length, uint32_t alignment) {
    return psx_mod_host_output_scope() ? 0 : psx_mod_memory_alloc(length, alignment);
}
uint32_t psx_mod_alloc_gpu_dma_memory(uint32_t length, uint32_t alignment) {
    return psx_mod_host_output_scope() ? 0 : psx_mod_gpu_dma_memory_alloc(length, alignment);
}

uint32_t psx_mod_display_width() {
    return display().width;
}
uint32_t psx_mod_display_height() {
    return uint32_t(display().height);
}

int psx_mod_game_started() {
    return fntrace_is_game_started();
}
