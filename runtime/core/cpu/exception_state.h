// What the interrupt checks and the delivery of interrupts share: one state, because each asks how
// far the other is. Private to core/cpu/interrupt_checks.cpp and core/cpu/exceptions.cpp.
#pragma once

#include <cstdint>

#include "core/cpu/exceptions.h"
#include "core/cpu/interrupt_records.h"
#include "core/cpu/interrupts.h"
#include "core/memory/memory_bus.h"
#include "guest/cpu_state.h"

namespace exceptions {

constexpr uint64_t NEVER_CHECKED = UINT64_MAX;

// What the last check decided, as the event ring tells it.
enum BlockReason : uint16_t {
    BLOCK_NOTHING = 0,
    BLOCK_DELIVERED = 0x100,
    BLOCK_IN_HANDLER = 0x201,
    BLOCK_HOLDOFF = 0x202,
    BLOCK_IEC = 0x203,
    BLOCK_MASKED = 0x204,
    BLOCK_NONE_YET = 0xFFFF
};

// A handler that has not returned yet, and what it interrupted.
struct Handler {
    CPUState* cpu;
    IrqContextRecord* record;
    uint32_t epc, sp;
    uint32_t lines, istat, tcb;  // when it was entered
    uint64_t start_cycle;
    int dispatch_depth;
};
constexpr uint32_t MOST_HANDLERS = 8;  // the oldest beyond that have been left for good

struct Passes {
    uint64_t all, masked, idle, total, decisions;
    uint32_t since_vblank;
    uint32_t maintenance;  // looked for requests
};

// A place that the guest was sent away from, after the code there had begun.
struct LeftFunction {
    uint32_t pc, sp, ra;
    uint32_t askers;  // who has not heard yet that it goes on
};

struct DeliveryTests {
    uint64_t deliverable, nothing, masked, holdoff;
};

struct State {
    Handler handlers[MOST_HANDLERS];
    uint32_t handler_count;

    uint32_t last_check_pc;
    uint32_t compiled_resume_pc;
    uint64_t last_check_cycle = NEVER_CHECKED;
    uint64_t holdoff_until;  // 0: none
    uint16_t last_block_reason = BLOCK_NONE_YET;
    uint32_t last_istat;
    uint64_t next_maintenance;
    uint64_t code_changed_in;  // the dispatch after which it did, counted from 1; 0: seen to
    uint32_t left_at;          // where code was left in its middle, to go on there
    LeftFunction left_function;

    uint32_t host_calls;

    uint64_t taken, blocked;
    Passes passes;
    DeliveryTests tests;
};

extern State s;

inline uint32_t pending_lines() {
    return i_stat & i_mask & IRQ_LINES;
}

// Sends the guest to its handler for what is pending: cpu->pc tells where that is.
void deliver(CPUState* cpu);

}  // namespace exceptions
