#include "core/cpu/straight_runs.h"

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstring>

#include "core/code/code_coherence.h"
#include "core/code/executed_code.h"
#include "core/cpu/interpreter.h"
#include "core/cpu/straight_steps.h"
#include "core/time/cycles.h"
#include "core/time/instruction_cache.h"
#include "core/time/load_timing.h"
#include "guest/compiled_code.h"
#include "guest/dispatch_state.h"

// How long instructions take depends on the loads before them, on what of their code is cached, and
// on nothing else while they find their data where they found it the last time. So a run remembers
// what time it took from which state, and the state that it left; and of two runs in a row, that
// the second one can take the time that it took there before. What cannot be done in this way (a
// port, a wait, a device that is due) is done instruction by instruction.

namespace {

constexpr uint32_t MOST_WORDS = 16, TIMES = 3, RUNS = 16384;

// The load-delay scoreboard as it stands in CPUState, without gaps.
constexpr size_t BOARD = offsetof(CPUState, load_delay), BOARD_BYTES = 40;
static_assert(offsetof(CPUState, load_latency) + sizeof CPUState::load_latency ==
              BOARD + BOARD_BYTES);
using Board = std::array<uint64_t, BOARD_BYTES / 8>;

constexpr Board UNKNOWN = {UINT64_MAX};

inline bool are_equal(const Board& a, const Board& b) {
    uint64_t difference = 0;
    for (size_t i = 0; i < a.size(); i++) {
        difference |= a[i] ^ b[i];
    }
    return difference == 0;
}

Board board_of(const CPUState* cpu) {
    Board board;
    memcpy(&board, reinterpret_cast<const char*>(cpu) + BOARD, sizeof board);
    return board;
}

// All but the load before the last instruction, which the next one forgets.
Board timing_of(const CPUState* cpu) {
    static_assert(offsetof(CPUState, load_last_reg) == BOARD + 34);
    Board board = board_of(cpu);
    board.back() &= ~0xFF0000ull;
    return board;
}

void set_board(CPUState* cpu, const Board& board) {
    memcpy(reinterpret_cast<char*>(cpu) + BOARD, &board, sizeof board);
}

enum class Leave : uint8_t { NOT, BRANCH, JUMP, REGISTER, CALL, CALL_REGISTER };

struct Time;

// The time of the run that came behind this one.
struct Link {
    uint32_t pc, number;
    Time* time;
};

// What a run took once, and would take again from the same state.
struct Time {
    uint32_t number;                          // no other one had it; 0: forgotten
    uint32_t misses;                          // a bit for each line of code that was not cached
    uint32_t total;                           // cycles
    std::array<uint16_t, MOST_WORDS> cycles;  // until each instruction is done
    Link next[2];  // behind a branch that was not taken, and behind all else
    Board before, after;
};

struct Run {
    uint32_t pc;              // 0: none
    uint32_t code_changes;    // when it was compared with memory, and no generated code was in it
    uint32_t passed, landed;  // the same when the guest came here in this way (StraightWay)
    uint32_t cache_changes;   // when all of it was cached
    uint32_t near;            // a bit for each word that loads from the scratchpad
    uint8_t words;            // the last two are a branch and its delay slot, unless it leaves NOT
    uint8_t together;         // so many of them are timed as one
    Leave leave;
    bool in_text;
    uint8_t oldest;                          // of its times, which the next one replaces
    std::array<Step, MOST_WORDS + 1> steps;  // and one that nobody can do
    std::array<Time, TIMES> times;
    std::array<uint32_t, MOST_WORDS> code;

    uint32_t plain() const { return words - (leave != Leave::NOT ? 2u : 0u); }
    uint32_t address(uint32_t word) const { return pc + 4 * word; }
    Instruction branch() const { return {code[plain()], address(plain())}; }
    void forget_times() {
        for (Time& time : times) {
            time.before = UNKNOWN;
            time.number = 0;
        }
    }
};

Run s_runs[RUNS];
uint32_t s_last_number;

// ---- Taking code apart ----

Leave way_out(Instruction in) {
    using enum Operation;
    switch (in.operation()) {
        case BEQ:
        case BNE:
        case BLEZ:
        case BGTZ:
            return Leave::BRANCH;
        case REGIMM:
            return in.rt() <= 1 ? Leave::BRANCH : Leave::NOT;
        case J:
            return Leave::JUMP;
        case JAL:
            return Leave::CALL;
        case JR:
            return Leave::REGISTER;
        case JALR:
            return in.rd() == GPR_RA ? Leave::CALL_REGISTER : Leave::NOT;
        default:
            return Leave::NOT;
    }
}

// What the interpreter might refuse ends a run, and so does what may change how code runs at all.
bool is_ordinary(Instruction in) {
    constexpr uint32_t MOVES = 7, COMMAND = 16;
    using enum Operation;
    switch (in.operation()) {
        case COP2:
            return in.rs() >= COMMAND || (in.rs() <= MOVES && in.rs() % 2 == 0);
        case LWL:
        case LWR:
        case SWL:
        case SWR:
        case LWC2:
        case SWC2:
            return true;
        default:
            return make_step(in, false).is_workable();
    }
}

// A mod changes one of these instructions, or wants to see it: the interpreter takes care of that.
bool is_hooked(uint32_t pc, uint32_t words) {
    return dirty_ram_is_interpreted_at(psx_place_of(pc), 4 * words) != 0;
}

void take_apart(Run& run, uint32_t pc) {
    constexpr uint32_t PAGE = 1u << CODE_PAGE_SHIFT;
    // Past the cache each word is fetched for itself.
    const uint32_t most = pc >= PSX_KSEG1 ? 0 : std::min(MOST_WORDS, (PAGE - pc % PAGE) / 4);
    run.pc = pc;
    run.in_text = psx_game_address_in_text(pc) != 0;
    run.cache_changes = g_psx_icache_changes - 1;
    run.forget_times();
    run.words = run.together = 0;
    run.leave = Leave::NOT;
    run.near = 0;
    run.steps[0] = NO_STEP;
    const auto add = [&run](Instruction in) {
        run.code[run.words] = in.word;
        run.steps[run.words] = make_step(in, false);
        run.together += run.together == run.words && run.steps[run.words].is_workable();
        run.words++;
        run.steps[run.words] = NO_STEP;
    };
    while (run.words < most) {
        const Instruction in(fetch_word(run.address(run.words)), run.address(run.words));
        if (in.transfers_control()) {
            const Instruction slot(fetch_word(in.pc() + 4), in.pc() + 4);
            const Leave leave = way_out(in);
            if (leave != Leave::NOT && run.words + 2u <= most && !is_hooked(in.pc(), 2) &&
                !slot.transfers_control() && is_ordinary(slot)) {
                const bool all_together =
                    run.together == run.words && make_step(slot, false).is_workable();
                add(in);
                add(slot);
                run.leave = leave;
                run.together = uint8_t(
                    all_together ? run.words : std::min<uint32_t>(run.together, run.plain()));
            }
            return;
        }
        if (!is_ordinary(in) || is_hooked(in.pc(), 1)) {
            return;
        }
        add(in);
    }
}

bool is_as_in_memory(const Run& run) {
    for (uint32_t i = 0; i < run.words; i++) {
        if (fetch_word(run.address(i)) != run.code[i]) {
            return false;
        }
    }
    return true;
}

// Whether generated code could take over somewhere behind the first instruction.
bool has_generated_code(const Run& run) {
    for (uint32_t i = 1; i < run.words; i++) {
        if (psx_game_text_native_ok(run.address(i))) {
            return true;
        }
    }
    return false;
}

// Code, or what is known about it, has changed since the guest was here last.
__attribute__((noinline)) void renew(Run& run, uint32_t pc) {
    if (run.pc != pc || run.words == 0 || !is_as_in_memory(run) || is_hooked(pc, run.words)) {
        take_apart(run, pc);
    }
    if (has_generated_code(run)) {
        run.words = 0;
    }
    for (uint32_t i = 0; i < run.words; i++) {
        executed_code_note_instruction(run.address(i));
    }
    run.code_changes = g_code_changes;
}

// ---- Time ----

// The lines of code that are not cached, a bit for each.
uint32_t find_misses(Run& run) {
    if (PSX_LIKELY(run.cache_changes == g_psx_icache_changes)) {
        return 0;
    }
    uint32_t misses = 0, line = 1;
    const uint32_t end = run.address(run.together);
    for (uint32_t pc = run.pc; pc < end; pc = (pc & ~15u) + 16, line <<= 1) {
        misses |= g_psx_icache_tv[(pc >> 2) & (PSX_ICACHE_SLOTS - 1)] == pc ? 0 : line;
    }
    run.cache_changes = g_psx_icache_changes - (misses != 0);
    return misses;
}

void fill(const Run& run, uint32_t misses) {
    for (uint32_t pc = run.pc; misses != 0; pc = (pc & ~15u) + 16, misses >>= 1) {
        if (misses & 1) {
            psx_icache_fill(pc);
        }
    }
}

Time* find_time(const CPUState* cpu, Run& run, uint32_t misses) {
    const Board board = timing_of(cpu);
    for (Time& time : run.times) {
        if (time.misses == misses && are_equal(time.before, board)) {
            return &time;
        }
    }
    return nullptr;
}

// ---- Running ----

bool is_taken(const CPUState* cpu, Instruction branch) {
    const int32_t s = int32_t(cpu->gpr[branch.rs()]), t = int32_t(cpu->gpr[branch.rt()]);
    switch (branch.operation()) {
        case Operation::BEQ:
            return s == t;
        case Operation::BNE:
            return s != t;
        default:
            return is_taken_by_sign(branch, (s > 0) - (s < 0));
    }
}

constexpr uint32_t NOWHERE = 1;  // no instruction stands there: an exception

// Where the guest goes behind the delay slot. A call leaves its return address.
uint32_t branch_off(CPUState* cpu, const Run& run) {
    const Instruction branch = run.branch();
    uint32_t target;
    switch (run.leave) {
        case Leave::BRANCH:
            return is_taken(cpu, branch) ? branch.branch_target() : branch.pc() + 8;
        case Leave::JUMP:
        case Leave::CALL:
            target = branch.jump_target();
            break;
        default:
            target = cpu->gpr[branch.rs()];
            if (target % 4 != 0) {
                return NOWHERE;
            }
    }
    if (run.leave >= Leave::CALL) {
        cpu->gpr[GPR_RA] = branch.pc() + 8;
    }
    return target;
}

// A load that could not be done may find its data on the other side from now on. False: it is not
// there either.
bool look_elsewhere(const CPUState* cpu, Run& run, uint32_t word) {
    const Instruction in(run.code[word]);
    const Step::Timing timing = run.steps[word].timing;
    if (timing == Step::PLAIN || timing == Step::FROM_GTE) {
        return false;
    }
    const bool near =
        psx_scratchpad_load_is_direct(cpu->gpr[in.rs()] + in.signed_immediate(), 1) != 0;
    if (near == (run.near >> word & 1)) {
        return false;
    }
    run.near ^= 1u << word;
    run.forget_times();
    run.steps[word] = make_step(in, near);
    return true;
}

// Counts an instruction's time, as the interpreter does when its code is cached.
void charge(CPUState* cpu, const Run& run, uint32_t word) {
    const Step& step = run.steps[word];
    if (step.timing == Step::LOAD || step.timing == Step::LOAD_NEAR) {
        const uint32_t address = step.timing == Step::LOAD ? 0 : PSX_SCRATCHPAD_BASE;
        psx_cyc_load_timing(cpu, address, 4, step.t, 1u << step.s);
        return;
    }
    if (psx_cyc_step_named(cpu, interpreter_named_registers(run.code[word]))) {
        psx_native_span_charge(1);
    }
    if (step.timing == Step::FROM_GTE) {
        cpu->load_latency = 0;
        cpu->load_issue_reg = step.t;
    } else if (step.timing != Step::PLAIN) {
        const uint32_t address = step.timing == Step::GTE_LOAD ? 0 : PSX_SCRATCHPAD_BASE;
        psx_cyc_readmem(cpu, address, 4, 1, CPU_NO_LOAD);
    }
}

// Its code, or any other that was executed.
bool has_changed(const Run& run) {
    return run.code_changes != g_code_changes;
}

// How far the guest has got in a run.
struct Progress {
    uint32_t words;
    uint32_t target;  // once it is past the branch
    bool moved;       // an instruction went to cpu->pc: it raised an exception
};

// While runs follow each other, the scoreboard stands as it was before the first one.
void catch_up(CPUState* cpu, const Time* last) {
    if (last) {
        set_board(cpu, last->after);
    }
}

// Not all of them can be done together: the first ones are timed one by one after all.
__attribute__((noinline)) Progress stop(CPUState* cpu, const Run& run, uint64_t start,
                                        const Time* behind, Progress at) {
    catch_up(cpu, behind);
    psx_cycle_count = start;
    for (uint32_t i = 0; i < at.words; i++) {
        psx_icache_fetch(cpu, run.address(i));
        charge(cpu, run, i);
    }
    return at;
}

// All that are timed together, or those before one that could not be done. In the first case the
// scoreboard is left as it was.
inline Progress run_together(CPUState* cpu, const Run& run, const Time& time, const Time* behind) {
    const uint64_t start = psx_cycle_count;
    const uint32_t plain = std::min<uint32_t>(run.together, run.plain());
    const Step* const first = run.steps.data();
    const Stretch stretch = {first, time.cycles.data(), start, run.pc};
    const Step* const end = first->work(cpu, first, stretch);
    if (PSX_UNLIKELY(end != first + plain || has_changed(run))) {
        return stop(cpu, run, start, behind, {uint32_t(end - first)});
    }
    uint32_t target = 0;
    if (run.together > plain) {
        target = branch_off(cpu, run);
        if (PSX_UNLIKELY(target == NOWHERE)) {
            return stop(cpu, run, start, behind, {plain});
        }
        if (PSX_UNLIKELY(end[1].work(cpu, end + 1, stretch) == end + 1)) {
            return stop(cpu, run, start, behind, {plain + 1, target});
        }
    }
    psx_cycle_count = start + time.total;
    if (PSX_UNLIKELY(time.misses != 0)) {
        fill(run, time.misses);
    }
    return {run.together, target};
}

enum class Single {
    DONE,
    NOT_NOW,  // and in the other cases, nothing but its fetch has happened
    APART     // it waits, or asks a port, and will do so again
};

// Does a single step, with its own time, and tells the cycle at which it was done.
inline Single run_single(CPUState* cpu, Run& run, uint32_t word, uint64_t* cycle) {
    constexpr uint32_t LONGEST = 16;  // cycles
    const Step& step = run.steps[word];
    if (!step.is_workable()) {
        return Single::APART;
    }
    if (psx_cycle_count + LONGEST >= psx_next_service_cycle) {
        return Single::NOT_NOW;
    }
    psx_icache_fetch(cpu, run.address(word));
    const uint64_t own = cpu->load_delay[cpu->load_pending_reg] == 0;
    psx_cycle_count += own;
    *cycle = psx_cycle_count;
    static constexpr uint16_t AT_ONCE = 0;
    const Step alone[] = {step, NO_STEP};
    const bool done =
        step.work(cpu, alone, {alone, &AT_ONCE, psx_cycle_count, run.address(word)}) != alone;
    psx_cycle_count -= own;
    if (PSX_UNLIKELY(!done)) {
        return look_elsewhere(cpu, run, word) ? Single::NOT_NOW : Single::APART;
    }
    charge(cpu, run, word);
    return Single::DONE;
}

// What is left of a run, one instruction after the other. The time of those that are timed together
// is measured on the way.
Progress run_singly(CPUState* cpu, Run& run, Progress at) {
    const uint32_t plain = run.plain();
    const uint64_t begin = psx_cycle_count;
    const Board before = timing_of(cpu);
    Time& time = run.times[run.oldest];
    bool measures = at.words == 0 && run.together > 0;
    if (measures) {
        time = {.before = UNKNOWN};  // until all of it is known
        time.misses = find_misses(run);
    }
    const auto finish_measuring = [&] {
        time.total = uint32_t(psx_cycle_count - begin);
        time.number = ++s_last_number;
        time.after = board_of(cpu);
        time.before = before;
        run.oldest = uint8_t((run.oldest + 1) % TIMES);
        measures = false;
    };
    for (; at.words < run.words; at.words++) {
        const uint32_t pc = run.address(at.words);
        uint64_t cycle = begin;
        if (at.words < plain) {
            if (has_changed(run)) {
                return at;
            }
            const Single single = run_single(cpu, run, at.words, &cycle);
            if (single != Single::DONE) {
                const bool apart = single == Single::APART;
                if (apart && at.words > 0) {  // the run ends before it
                    run.words = run.together = uint8_t(at.words);
                    run.steps[run.words] = NO_STEP;
                    run.leave = Leave::NOT;
                    run.forget_times();
                }
                measures = false;
                uint32_t next;
                at.moved = exec_one_fetched(cpu, pc, run.code[at.words], &next);
                if (at.moved || apart || !g_interpreter_may_hurry) {
                    at.words++;
                    return at;
                }
            }
        } else if (at.words == plain) {
            at.target = branch_off(cpu, run);
            if (at.target == NOWHERE) {
                return at;
            }
            psx_icache_fetch(cpu, pc);
            charge(cpu, run, at.words);
        } else if (has_changed(run) || run_single(cpu, run, at.words, &cycle) != Single::DONE) {
            measures = false;
            g_dirty_ram_insns_run--;  // counted there, too
            if (!interpreter_run_delay_slot(cpu, run.branch().pc())) {
                at.moved = true;
            }
        }
        if (measures) {
            time.cycles[at.words] = uint16_t(cycle - begin);
            if (at.words + 1u == run.together) {
                finish_measuring();
            }
        }
    }
    return at;
}

Run& run_at(uint32_t pc) {
    return s_runs[(pc >> 2) % RUNS];
}

// The time that this run is going to take; null: not known. `last` is that of the run before, which
// ended at its link `slot`.
inline Time* foresee(CPUState* cpu, Run& run, Time* last, uint32_t slot) {
    const uint32_t misses = find_misses(run);
    if (last) {
        Link& link = last->next[slot];
        if (PSX_LIKELY(link.pc == run.pc && link.number == link.time->number &&
                       link.time->misses == misses)) {
            return link.time;
        }
        catch_up(cpu, last);
        Time* const time = find_time(cpu, run, misses);
        if (time) {
            link = {run.pc, time->number, time};
        }
        return time;
    }
    return find_time(cpu, run, misses);
}

// Whether the guest goes on there without anybody being asked, having left the run before in this
// way.
inline bool follows(const Run& run, Leave left, uint32_t target, uint32_t stop) {
    const Run& next = run_at(target);
    const uint32_t came = left == Leave::NOT ? next.passed : next.landed;
    return next.pc == target && came == g_code_changes && next.in_text == run.in_text &&
           target != stop && psx_cycle_count < psx_quiet_until && left != Leave::CALL_REGISTER &&
           !psx_func_may_be_overridden(target);
}

}  // namespace

StraightRun straight_run(CPUState* cpu, uint32_t pc, uint32_t stop, StraightWay way) {
    Run* run = &run_at(pc);
    if (PSX_UNLIKELY(run->pc != pc || has_changed(*run))) {
        renew(*run, pc);
    }
    if (way >= StraightWay::PASSED) {
        (way == StraightWay::LANDED ? run->landed : run->passed) = g_code_changes;
    }
    uint32_t instructions = 0, slot = 0;
    Progress at;
    for (Time* last = nullptr;;) {
        at = {};
        if (PSX_UNLIKELY(run->words == 0 || stop - run->pc - 4 < 4 * (run->words - 1u))) {
            catch_up(cpu, last);
            break;
        }
        Time* const time = foresee(cpu, *run, last, slot);
        if (PSX_LIKELY(time && psx_cycle_count + time->total < psx_next_service_cycle)) {
            at = run_together(cpu, *run, *time, last);
            if (PSX_LIKELY(at.words == run->words)) {
                const uint32_t behind = run->address(run->words);
                const uint32_t next = run->leave == Leave::NOT ? behind : at.target;
                if (way != StraightWay::ALONE && follows(*run, run->leave, next, stop)) {
                    slot = next != behind;
                    instructions += std::min<uint32_t>(run->plain() + 1, run->words);
                    g_dirty_ram_insns_run += run->words;
                    last = time;
                    run = &run_at(next);
                    continue;
                }
                catch_up(cpu, time);
                break;
            }
            if (at.words == run->together) {
                catch_up(cpu, time);
            }
        } else {
            catch_up(cpu, last);
        }
        if (!has_changed(*run)) {
            at = run_singly(cpu, *run, at);
            const bool all = at.words == run->words && run->leave != Leave::NOT;
            const uint32_t next = all ? at.target : run->address(at.words);
            if (!at.moved && at.words > 0 && way != StraightWay::ALONE && g_interpreter_may_hurry &&
                follows(*run, all ? run->leave : Leave::NOT, next, stop)) {
                instructions += std::min(at.words, run->plain() + 1);
                g_dirty_ram_insns_run += at.words;
                last = nullptr;
                run = &run_at(next);
                continue;
            }
        }
        break;
    }
    g_dirty_ram_insns_run += at.words;
    instructions += std::min(at.words, run->plain() + 1);
    if (at.words == 0) {
        return {instructions ? StraightRun::WENT_ON : StraightRun::NOTHING, false, run->pc,
                instructions};
    }
    if (at.words < run->words || run->leave == Leave::NOT || at.moved) {
        return {at.moved ? StraightRun::MOVED : StraightRun::WENT_ON, false, run->address(at.words),
                instructions};
    }
    cpu->pc = at.target;
    return {run->leave >= Leave::CALL ? StraightRun::CALLED : StraightRun::MOVED,
            run->leave == Leave::CALL_REGISTER, run->branch().pc(), instructions};
}
