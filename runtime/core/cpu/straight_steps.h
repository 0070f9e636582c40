// Single instructions in the form in which straight runs (core/cpu/straight_runs.h) repeat them:
// taken apart once, with a function each that does nothing but the work. Private to
// straight_runs.cpp and straight_steps.cpp. Emulation thread only.
#pragma once

#include <cstdint>

#include "core/cpu/mips_instruction.h"
#include "guest/cpu_state.h"

struct Place;
struct Run;

// One way out of a run.
struct Exit {
    Run* next;              // the run behind it, as far as it is known
    uint32_t pc;            // where that one begins
    uint32_t code_changes;  // when nobody else had code for that place; 0: not known
    uint16_t board;         // the state of the load-delay scoreboard, by number
    uint8_t words;          // that ran until here
    bool branched;          // the last two are a branch and its delay slot
};

// Where and when a run ended.
struct Passed {
    uint64_t cycle;
    Exit* exit;
};

struct Step {
    // Does this step and those behind it. `begin` is the cycle at which the run began, later by as
    // much as it had to wait.
    using Work = Passed (*)(CPUState* cpu, const Step* step, Run* run, uint64_t begin);

    Work work;       // null: always left to the interpreter
    uint32_t value;  // an immediate, the register that gets the result, or what else it wants
    uint8_t s, t;    // registers
    uint8_t word;    // its place in the run
    uint8_t cycle;   // at which it is done, behind `begin`
};

// What decides how long a run takes.
struct Way {
    uint16_t board;   // the scoreboard before it, by number
    uint16_t near;    // a bit for each word that finds its data in the scratchpad, not in RAM
    uint8_t misses;   // a bit for each line of code that is not cached
    uint8_t waiting;  // cycles that its first move from the geometry unit waits

    bool operator==(const Way&) const = default;
};

constexpr uint32_t MOST_WORDS = 16;

struct Run {
    uint32_t pc;
    uint32_t cache_changes;  // when all of it was cached; kept only by one without misses
    uint32_t cycles;         // that it takes, waits for units apart
    Way way;
    uint8_t words;
    Exit exits[2];  // [1]: a branch is taken
    Place* place;
    Run* other;                   // that begins there, another way
    Step steps[MOST_WORDS + 10];  // with lines of code to fetch, and a way out

    uint32_t address(uint32_t word) const { return pc + 4 * word; }
};

// ---- The instructions (straight_steps.cpp) ----

// `near`: a load that finds its data in the scratchpad, not in RAM.
Step make_step(Instruction in, bool near);

// What a branch or jump does before its delay slot, and behind it. A branch whose registers outlive
// the slot has nothing to do before it, and then is not `decided` behind it.
Step make_decision(Instruction in);
Step make_branch(Instruction in, bool decided);

// The end of a run without a branch.
Step make_end();

// Brings a line of code into the cache, behind its first instruction.
Step make_fill(uint32_t pc);

// ---- When a run does not go on as foreseen (straight_runs.cpp) ----

// The interpreter has to do this step, now or always.
Passed leave_for_now(const Step* step, Run* run, uint64_t begin);
Passed leave_always(const Step* step, Run* run, uint64_t begin);

// This step changed code: those behind it are to be looked at again.
Passed leave_behind(CPUState* cpu, const Step* step, Run* run, uint64_t begin);

// Goes on from this step in the same run, another way.
Passed change_way(CPUState* cpu, const Step* step, Run* run, uint64_t begin, Way way);

// The exit of a jump to an address from a register.
Exit* exit_to(Run* run, uint32_t pc);
