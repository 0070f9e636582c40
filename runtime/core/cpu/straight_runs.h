// The interpreter's quick way: a stretch of game code up to its next branch is taken apart,
// compared with memory and timed once, and then runs in one go. It does what core/cpu/interpreter.h
// would do with each instruction, in the same guest time. Emulation thread only.
#pragma once

#include <cstdint>

#include "guest/cpu_state.h"

struct StraightRun {
    enum End {
        NOTHING,  // the next instruction needs the interpreter; so it is after a run that is cut
                  // short
        WENT_ON,  // to `next`, behind the last instruction that ran
        MOVED,    // a branch went to cpu->pc
        CALLED    // a call, from `next`, went to cpu->pc; r31 is set
    };
    End end;
    uint32_t next;
    uint32_t instructions;  // that ran, a branch and its delay slot as one
};

// How the guest came to `pc`. Where it has PASSED on from the instruction before, or LANDED from a
// jump, and the caller found nobody else to ask, runs follow each other without a word from then
// on, until something changes. Not behind one that is ALONE.
enum class StraightWay { ALONE, SOMEHOW, PASSED, LANDED };

// Runs what it can from `pc` on, in game code. At the address `stop` the caller wants to be asked.
StraightRun straight_run(CPUState* cpu, uint32_t pc, uint32_t stop, StraightWay way);
