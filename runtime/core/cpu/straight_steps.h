// Single instructions in the form in which straight runs (core/cpu/straight_runs.h) repeat them:
// taken apart once, with a function each that does nothing but the work. Private to
// straight_runs.cpp and straight_steps.cpp. Emulation thread only.
#pragma once

#include <cstdint>

#include "core/cpu/mips_instruction.h"
#include "guest/cpu_state.h"

struct Step;

// The steps that run in a row: when each of them is done, and where it stands.
struct Stretch {
    const Step* first;
    const uint16_t* cycles;  // of each, after `start`
    uint64_t start;
    uint32_t pc;  // of the first

    uint64_t cycle_of(const Step* step) const;
    uint32_t pc_of(const Step* step) const;
};

struct Step {
    // Does this step and those behind it, and returns the one that was not done: its data lies
    // elsewhere than the last time, the unit that is asked still works, there is a reason for an
    // exception, or code has changed before it. There is always one that nobody can do.
    using Work = const Step* (*)(CPUState* cpu, const Step* step, const Stretch& in);

    // How it steps the load-delay scoreboard.
    enum Timing : uint8_t { PLAIN, LOAD, LOAD_NEAR, GTE_LOAD, GTE_LOAD_NEAR, FROM_GTE };

    Work work;
    uint32_t value;  // an immediate, or what else the work wants
    uint8_t s, t, d;
    Timing timing;

    bool is_workable() const;  // or always left to the interpreter
};

inline uint64_t Stretch::cycle_of(const Step* step) const {
    return start + cycles[step - first];
}

inline uint32_t Stretch::pc_of(const Step* step) const {
    return pc + 4 * uint32_t(step - first);
}

extern const Step NO_STEP;  // ends a stretch

// `near`: a load whose data lies in the scratchpad, not in RAM.
Step make_step(Instruction in, bool near);
