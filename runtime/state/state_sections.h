// The parts of the machine that a state consists of, in the order in which they are written and
// taken over. One table serves for size, writing, checking and loading. Emulation thread only.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "guest/cpu_state.h"

inline constexpr uint32_t STATE_MAGIC = 0x50535842;
inline constexpr uint32_t STATE_VERSION = 9;
inline constexpr uint32_t STATE_VERSION_WITH_MODS = 10;  // the first with what plugins keep
inline constexpr uint32_t OLDEST_STATE_VERSION = 7;

enum : uint32_t {
    SECTION_CPU = 1,
    SECTION_RAM = 2,
    SECTION_INTERRUPTS = 4,
    SECTION_ROOT_COUNTERS = 5,
    SECTION_GPU = 7,
    SECTION_VRAM = 8,
    SECTION_SPU = 9,
    SECTION_SPU_RAM = 10,
    SECTION_CDROM = 11,
    SECTION_DMA = 12,
    SECTION_SERIAL_PORT = 13,
    SECTION_MDEC = 15,
    SECTION_MOD_MEMORY = 17,
    SECTION_PLUGINS = 22
};

struct StateSection {
    const char* name;  // in reports
    uint32_t id;
    uint32_t required_since;  // the first file version that always has it; OPTIONAL: none has to

    // What the machine would write now; 0 leaves the section out.
    size_t (*bytes)();
    bool (*write)(uint8_t* to, const CPUState& cpu);

    // Whether `read` would take these bytes. Changes nothing.
    bool (*check)(const uint8_t* from, size_t size);
    bool (*read)(const uint8_t* from, size_t size, CPUState& cpu);

    static constexpr uint32_t OPTIONAL = UINT32_MAX;
};

std::span<const StateSection> state_sections();

// The row with this number; null for one that this program does not know.
const StateSection* find_state_section(uint32_t id);

// Where the guest goes on, from a CPU section that was found good.
uint32_t state_resume_pc(const uint8_t* cpu_section);

// ---- VRAM ---------------------------------------------------------------------------------------

// While the GPU notes the rows that it changes (gpu/vram_tiles.h), the copy that states take
// follows row by row; otherwise the renderer hands out everything.
struct VramCopyStats {
    uint32_t changed_rows = 512;  // at the last refresh; 512: everything was copied
    bool incremental = false;     // only changed rows were copied
};

// Brings the copy up to date: 1024 x 512 pixels, valid until the next call.
const uint16_t* vram_copy_refresh();

// Puts a state's VRAM (VRAM_BYTES, any alignment) into the renderer.
void vram_copy_restore(const uint8_t* pixels);

VramCopyStats vram_copy_stats();
