// Single instructions in the form in which straight runs (core/cpu/straight_runs.h) repeat them:
// taken apart once, with a function each that does nothing but the work. Private to
// straight_runs.cpp and straight_steps.cpp. Emulation thread only.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "core/cpu/mips_instruction.h"
#include "guest/cpu_state.h"

struct Place;
struct Run;
struct Exit;

struct Step {
    // Does this step and those behind it, and returns the way out: of this run, or of one that took
    // over. Guest time stands at the begin of the run, moved on by as much as it had to wait.
    using Work = Exit* (*)(CPUState* cpu, const Step* step, Run* run);

    Work work;       // null: always left to the interpreter
    uint32_t value;  // an immediate, the register that gets the result, or what else it wants
    uint8_t s, t;    // registers
    uint8_t word;    // its place in the run
};

constexpr uint32_t MOST_WORDS = 16;

// What decides how long a run takes.
struct Way {
    uint16_t board;   // the load-delay scoreboard before it, by number
    uint16_t near;    // a bit for each word that finds its data in the scratchpad, not in RAM
    uint8_t misses;   // a bit for each line of code that is not cached
    uint8_t waiting;  // cycles that its first move from the geometry unit waits

    bool operator==(const Way&) const = default;
};

struct Exit {
    Run* next;              // as far as it is known
    uint32_t pc;            // where that one begins
    uint32_t code_changes;  // when nobody else had code for that place; 0: not known
};

// The first half is all that runs need which follow each other.
struct alignas(128) Run {
    uint32_t pc;
    uint32_t cache_changes;  // when all of it was cached, for one without misses
    uint32_t cycles;         // that it takes, without waits for units that are busy
    Way way;
    uint16_t board;  // the scoreboard behind it
    uint8_t words;
    bool branches;  // the last two words are a branch and its delay slot
    bool calls;     // it leaves a return address
    const Step* steps;
    Exit exits[2];  // [1]: a branch is taken

    Place* place;
    Run* other;        // that begins there, another way
    uint16_t covered;  // a bit for each word behind which a load is still under way
    std::array<uint8_t, MOST_WORDS> cycle_of;  // at which each word does its work

    uint32_t address(uint32_t word) const { return pc + 4 * word; }
};
static_assert(offsetof(Run, place) == 64 && sizeof(Run) == 128);

// Whose exit it is: runs are aligned to their size.
inline Run* run_of(const Exit* exit) {
    return reinterpret_cast<Run*>(uintptr_t(exit) / sizeof(Run) * sizeof(Run));
}

// ---- The instructions (straight_steps.cpp) ----

// `near`: a load that finds its data in the scratchpad, not in RAM.
Step make_step(Instruction in, bool near);

// What a branch or jump does before its delay slot, and behind it. A branch whose registers outlive
// the slot has nothing to do before it, and then is not `decided` behind it.
Step make_decision(Instruction in);
Step make_branch(Instruction in, bool decided);

// The end of a run without a branch.
Step make_end();

// ---- When a run does not go on as foreseen (straight_runs.cpp) ----

// The interpreter has to do this step, now or always.
Exit* leave_for_now(CPUState* cpu, const Step* step, Run* run);
Exit* leave_always(CPUState* cpu, const Step* step, Run* run);

// This step changed code: those behind it are to be looked at again.
Exit* leave_behind(CPUState* cpu, const Step* step, Run* run);

// Goes on from this step in the same run, another way.
Exit* change_way(CPUState* cpu, const Step* step, Run* run, Way way);

// Leaves by the exit of a jump to an address from a register.
Exit* jump_to(Run* run, uint32_t pc);
