#include "core/time/unit_latency.h"

#include <algorithm>
#include <array>

#include "core/cpu/gte_registers.h"

namespace {

// The duration of each GTE command in cycles, minus 1. 0x00 and 0x1A do nothing, but take time.
constexpr auto GTE_LATENCY = [] {
    using namespace gte;
    constexpr struct {
        uint8_t command, cycles;
    } LATENCIES[] = {{0x00, 14}, {RTPS, 14}, {NCLIP, 7}, {OP, 5},    {DPCS, 7}, {INTPL, 7},
                     {MVMVA, 7}, {NCDS, 18}, {CDP, 12},  {NCDT, 43}, {0x1A, 7}, {NCCS, 16},
                     {CC, 10},   {NCS, 13},  {NCT, 29},  {SQR, 4},   {DPCL, 7}, {DPCT, 16},
                     {AVSZ3, 4}, {AVSZ4, 4}, {RTPT, 22}, {GPF, 4},   {GPL, 4},  {NCCT, 38}};
    std::array<uint8_t, 64> table = {};
    for (const auto& entry : LATENCIES) {
        table[entry.command] = entry.cycles;
    }
    return table;
}();

uint32_t cycles_until(uint64_t cycle) {
    return cycle > psx_cycle_count ? uint32_t(cycle - psx_cycle_count) : 0;
}

}  // namespace

void psx_muldiv_wait(CPUState* cpu) {
    const uint32_t wait = cycles_until(cpu->muldiv_busy_until);
    if (wait == 1) {  // the last cycle costs nothing
        cpu->muldiv_busy_until = psx_cycle_count;
        return;
    }
    // The pending load continues during the wait, so less of it overlaps with later instructions.
    uint8_t& overlap = cpu->load_delay[cpu->load_pending_reg];
    overlap = uint8_t(overlap - std::min<uint32_t>(overlap, wait));
    psx_advance_cycles(wait);
}

uint32_t psx_gte_cmd_latency(uint32_t command) {
    return GTE_LATENCY[gte::opcode_of(command)];
}

void psx_gte_set(CPUState* cpu, uint32_t latency) {
    psx_gte_stall(cpu);
    cpu->gte_busy_until = psx_cycle_count + psx_guest_cycles_scaled(latency);
}

void psx_gte_wait(CPUState* cpu) {
    psx_advance_cycles(cycles_until(cpu->gte_busy_until));
}

void psx_gte_read(CPUState* cpu, uint32_t dest) {
    cpu->load_latency = cycles_until(cpu->gte_busy_until);
    if (cpu->load_latency) {
        psx_advance_cycles(cpu->load_latency);
    }
    cpu->load_issue_reg = uint8_t(dest);
}

void psx_gte_wait_covering(CPUState* cpu, uint32_t covers) {
    const uint32_t wait = cycles_until(cpu->gte_busy_until);
    cpu->gte_busy_until = 0;
    psx_advance_cycles(wait - std::min(wait, covers));
}
