#include "debug/guest_peeks.h"

#include <algorithm>

#include "core/cpu/mips_instruction.h"
#include "core/memory/memory_bus.h"

namespace {

struct Bytes {
    const uint8_t* data = nullptr;
    uint32_t count = 0;
};

Bytes bytes_at(uint32_t address, uint32_t count) {
    const uint32_t physical = psx_physical(address);
    if (const uint32_t offset = physical - PSX_SCRATCHPAD_BASE; offset < PSX_SCRATCHPAD_BYTES) {
        const uint8_t* scratchpad = memory_get_scratchpad_ptr();
        return {scratchpad + offset,
                scratchpad ? std::min(count, PSX_SCRATCHPAD_BYTES - offset) : 0};
    }
    if (physical >= PSX_RAM_CAPACITY || g_psx_ram_size == 0) {
        return {};
    }
    const uint32_t offset = physical & g_psx_ram_mask;
    return {g_psx_ram + offset, std::min(count, g_psx_ram_size - offset)};
}

void write_peek(ReportFile& file, const char* name, uint32_t address, uint32_t count) {
    const Bytes bytes = bytes_at(address, count);
    file.format("\"%s\":{\"addr\":\"0x%08X\",\"len\":%u,\"hex\":\"", name, address, bytes.count);
    file.hex(bytes.data, bytes.count);
    file.text("\"}");
}

// As many bytes before the word that a register points to, while there are any.
uint32_t before(uint32_t pointer, uint32_t bytes) {
    return (pointer & ~3u) - (pointer >= bytes ? bytes : 0);
}

// The target of the J or JAL that set ra; 0 when it was another instruction.
uint32_t called_function(uint32_t ra) {
    if (ra < 8) {
        return 0;
    }
    const uint32_t call = (ra & ~3u) - 8;  // its delay slot stands between
    const Bytes word = bytes_at(call, 4);
    if (word.count < 4) {
        return 0;
    }
    const uint32_t instruction = uint32_t(word.data[0]) | uint32_t(word.data[1]) << 8 |
                                 uint32_t(word.data[2]) << 16 | uint32_t(word.data[3]) << 24;
    const Instruction in(instruction, call);
    const Operation operation = in.operation();
    return operation == Operation::J || operation == Operation::JAL ? in.jump_target() : 0;
}

}  // namespace

void write_registers(ReportFile& file, const CPUState* cpu) {
    for (int i = 0; i < 32; i++) {
        file.text(i == 0 ? "" : ",");
        file.format("\"0x%08X\"", cpu ? cpu->gpr[i] : 0);
    }
}

void write_memory_peeks(ReportFile& file, const CPUState* cpu) {
    constexpr uint32_t S0 = 16;
    constexpr uint32_t OVERLAY = 0x80165000;
    const uint32_t ra = cpu ? cpu->gpr[GPR_RA] : 0;
    const uint32_t s0 = cpu ? cpu->gpr[S0] : 0;
    const uint32_t called = called_function(ra);
    write_peek(file, "ra", before(ra, 32), 64);
    file.text(",");
    write_peek(file, "s0", before(s0, 16), 48);
    file.text(",");
    write_peek(file, "jal_target", called, called ? 64 : 0);
    file.text(",");
    write_peek(file, "overlay_80165000", OVERLAY, 64);
}
