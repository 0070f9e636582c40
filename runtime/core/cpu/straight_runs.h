// The interpreter's fast path. It runs game code in stretches of up to 16 instructions, each up to
// the next branch. A stretch is decoded and timed when the guest first gets there, and again when
// code has changed. The guest ends up with the registers, memory and time that
// core/cpu/interpreter.h would have given it instruction by instruction. Emulation thread only.
#pragma once

#include <cstdint>

#include "guest/cpu_state.h"

struct StraightRun {
    enum End {
        NOTHING,  // nothing ran: the first instruction is one for the interpreter
        WENT_ON,  // the last instruction was no branch, the guest goes on at `next`
        MOVED,    // the last one, at `next`, was a branch; the guest goes on at cpu->pc
        CALLED    // the last one, at `next`, was a call, to cpu->pc; r31 is set
    };
    End end;
    uint32_t next;
    uint32_t instructions;  // that ran, a branch and its delay slot as one
};

// Before guest code is interpreted, the caller looks whether somebody else has it: compiled code, a
// mod. PASSED and LANDED say that it looked at `pc` and found nobody. This is remembered until code
// changes: whenever the guest comes to `pc` in the same way again, it goes on there without
// returning to the caller.
enum class StraightWay {
    ALONE,    // return after one stretch, whatever is remembered
    SOMEHOW,  // the caller has not looked
    PASSED,   // it has, for a guest that comes from the instruction before `pc`
    LANDED    // it has, for a guest that jumps to `pc`
};

// Runs game code from `pc` on, for as long as it can. It always returns before the address `stop`.
StraightRun straight_run(CPUState* cpu, uint32_t pc, uint32_t stop, StraightWay way);
