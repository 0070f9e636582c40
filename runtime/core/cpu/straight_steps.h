// Single instructions in the form in which straight runs (core/cpu/straight_runs.h) repeat them:
// taken apart once, with a function each that does nothing but the work. Private to
// straight_runs.cpp and straight_steps.cpp. Emulation thread only.
#pragma once

#include <cstdint>

#include "core/cpu/mips_instruction.h"
#include "guest/cpu_state.h"

struct Step {
    // REFUSED: nothing was done. The data lies elsewhere than the last time, the unit that is asked
    // still works, or there is a reason for an exception.
    enum Result : uint32_t { REFUSED, DONE, CHANGED_CODE };
    using Work = Result (*)(CPUState* cpu, const Step& step, uint32_t pc);

    // How it steps the load-delay scoreboard.
    enum Timing : uint8_t { PLAIN, LOAD, LOAD_NEAR, GTE_LOAD, GTE_LOAD_NEAR, FROM_GTE };

    Work work;       // null: always left to the interpreter
    uint32_t value;  // an immediate, or what else the work wants
    uint8_t s, t, d;
    Timing timing : 7;
    bool reads_clock : 1;  // guest time is to be counted up to this instruction's own cycle before
};

// `near`: a load whose data lies in the scratchpad, not in RAM.
Step make_step(Instruction in, bool near);
