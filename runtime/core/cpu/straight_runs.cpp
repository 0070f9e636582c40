#include "core/cpu/straight_runs.h"

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstring>
#include <utility>

#include "core/code/code_coherence.h"
#include "core/code/executed_code.h"
#include "core/cpu/interpreter.h"
#include "core/cpu/straight_steps.h"
#include "core/time/cycles.h"
#include "core/time/instruction_cache.h"
#include "core/time/load_timing.h"
#include "guest/compiled_code.h"
#include "guest/dispatch_state.h"

// Code between two branches always does the same work, and it takes the same time when four things
// are the same: the loads that are under way at its begin (the scoreboard in CPUState), which of
// its lines are cached, which of its loads go to the scratchpad, and how long it waits for the
// geometry unit's result. So a run is made for one such way through one piece of code: a list of
// steps, each a function that does the work and goes on to the next, with the cycle at which it is
// done. What the run costs and leaves on the scoreboard is known before it starts.
//
// Each exit of a run remembers the run behind it. While these fit, the guest goes from run to run
// and nobody writes down where it is: time is compared with the next deadline once a run, and the
// scoreboard is a number that only matters where the guest leaves.
//
// A load may find its data elsewhere than foreseen. Until there both ways were the same, so the run
// goes on in the middle of the other one. What cannot be done at all in this manner (a port, an
// exception, a device that is due before the end) is left to the interpreter, instruction by
// instruction; a place where that happens once ends its run from then on.

namespace {

constexpr uint32_t RUNS = 24576, PLACES = 16384, BOARDS = 4096;  // the last two are powers of two
constexpr uint32_t NEVER = UINT32_MAX;                           // cycles, longer than any deadline

// ---- The load-delay scoreboard by number ----

// As it stands in CPUState, without gaps.
constexpr size_t BOARD = offsetof(CPUState, load_delay), BOARD_BYTES = 40;
static_assert(offsetof(CPUState, load_latency) + sizeof CPUState::load_latency ==
              BOARD + BOARD_BYTES);
using Board = std::array<uint64_t, BOARD_BYTES / 8>;

constexpr Board NO_BOARD = {UINT64_MAX};
constexpr uint16_t MIDDLE = 0;  // the number of the one where a run was left in its middle

Board board_of(const CPUState* cpu) {
    Board board;
    memcpy(&board, reinterpret_cast<const char*>(cpu) + BOARD, sizeof board);
    return board;
}

void set_board(CPUState* cpu, const Board& board) {
    memcpy(reinterpret_cast<char*>(cpu) + BOARD, &board, sizeof board);
}

// The load before the last instruction, which the next one forgets, does not matter.
Board before_next(Board board) {
    static_assert(offsetof(CPUState, load_last_reg) == BOARD + 34);
    board.back() &= ~0xFF0000ull;
    return board;
}

// ---- Places ----

// What stands there, as far as one run can take it.
struct Code {
    std::array<uint32_t, MOST_WORDS> code;
    uint8_t words;
    bool branches;    // the last two words are a branch and its delay slot
    bool goes_alone;  // the next instruction is an ordinary one, but the interpreter's

    bool operator==(const Code&) const = default;
};

}  // namespace

struct Place {
    uint32_t pc;       // 0: none
    uint32_t seen;     // g_code_changes when its code was looked at
    uint32_t came[2];  // and when the guest passed on to it [0] or landed there [1] and stayed here
    uint32_t apart;    // a bit for each word that turned out to be the interpreter's
    bool in_text;
    Run* runs;
    Code code;
};

namespace {

struct {
    uint32_t runs, places, boards;  // so many there are
    Exit middle;                    // where a run was left in its middle
    Exit* arrival;                  // the exit that led to the present run
    Exit entrance;                  // that one for the first
} s;
Run s_runs[RUNS];
Place s_places[PLACES];
Board s_boards[BOARDS];

// Leads nowhere, and takes longer than there ever is time.
Run s_unknown = {.cycles = NEVER};

// A few are always left for what is made on the way.
bool is_full() {
    return s.runs + 4 > RUNS || s.places + 4 > PLACES / 2 || s.boards + 8 > BOARDS / 2;
}

void forget_everything() {
    s = {};
    std::ranges::fill(s_places, Place{});
    std::ranges::fill(s_boards, NO_BOARD);
    s.boards = 1;
}

uint16_t number_of(const Board& board) {
    uint64_t hash = 0;
    for (uint64_t part : board) {
        hash = (hash ^ part) * 0x9E3779B97F4A7C15u;
        hash ^= hash >> 32;
    }
    for (uint32_t i = uint32_t(hash);; i++) {
        const uint32_t number = std::max<uint32_t>(i % BOARDS, MIDDLE + 1);
        if (s_boards[number] == board) {
            return uint16_t(number);
        }
        if (s_boards[number] == NO_BOARD) {
            s_boards[number] = board;
            s.boards++;
            return uint16_t(number);
        }
    }
}

// ---- Taking code apart ----

bool leads_away(Instruction in) {
    using enum Operation;
    const Operation operation = in.operation();
    return operation == REGIMM ? in.rt() <= 1
                               : operation == JR || (operation >= J && operation <= BGTZ);
}

bool is_load(Instruction in) {
    return in.operation() >= Operation::LB && in.operation() <= Operation::LWR;
}

bool reads_gte(Instruction in) {
    constexpr uint32_t MOVE_FROM = 0, CONTROL_FROM = 2;
    return in.operation() == Operation::COP2 && (in.rs() == MOVE_FROM || in.rs() == CONTROL_FROM);
}

bool commands_gte(Instruction in) {
    constexpr uint32_t COMMAND = 16;
    return in.operation() == Operation::COP2 && in.rs() >= COMMAND;
}

uint32_t result_register(Instruction in) {
    return is_load(in) ? in.rt() : written_register(in);
}

// Only writes register 0, which keeps its value.
bool does_nothing(Instruction in) {
    using enum Operation;
    const Operation operation = in.operation();
    return result_register(in) == 0 &&
           (operation < MFHI || (operation >= ADD && operation <= SLTU) ||
            (operation >= ADDI && operation <= LUI));
}

// What a step can do, most of the time. A register 0 that is loaded has to stay 0.
bool is_ordinary(Instruction in) {
    const bool loads = is_load(in) || reads_gte(in) || in.operation() == Operation::MFHI ||
                       in.operation() == Operation::MFLO;
    return make_step(in, false).work && !(loads && result_register(in) == 0);
}

// Whether somebody else wants the instruction: a mod, which changes it or looks at it, or generated
// code that could take over there.
bool is_wanted(uint32_t pc, bool first) {
    return dirty_ram_is_interpreted_at(psx_place_of(pc), 4) ||
           (!first && psx_game_text_native_ok(pc));
}

Code take_apart(uint32_t pc, uint32_t apart) {
    constexpr uint32_t PAGE = 1u << CODE_PAGE_SHIFT;
    // Past the cache each word is fetched for itself.
    const uint32_t most = pc >= PSX_KSEG1 ? 0 : std::min(MOST_WORDS, (PAGE - pc % PAGE) / 4);
    Code code = {};
    bool reads = false, commands = false;
    const auto add = [&](Instruction in) {
        code.code[code.words++] = in.word;
        executed_code_note_instruction(in.pc());
    };
    while (code.words < most) {
        const uint32_t at = pc + 4 * code.words;
        const Instruction in(fetch_word(at), at);
        if (is_wanted(at, code.words == 0)) {
            break;
        }
        if (in.transfers_control()) {
            const Instruction slot(fetch_word(at + 4), at + 4);
            if (code.words + 2u <= most && leads_away(in) && !(apart >> code.words & 1) &&
                !slot.transfers_control() && is_ordinary(slot) && !is_wanted(at + 4, false)) {
                add(in);
                add(slot);
                code.branches = true;
            }
            break;
        }
        // Only the first move from the geometry unit may wait.
        const bool waits_again = reads && commands && reads_gte(in);
        if (!is_ordinary(in) || apart >> code.words & 1 || waits_again) {
            code.goes_alone = is_ordinary(in) && !waits_again;
            break;
        }
        reads |= reads_gte(in);
        commands |= reads && commands_gte(in);
        add(in);
    }
    return code;
}

Place& place_at(uint32_t pc) {
    uint32_t i = (pc >> 2) % PLACES;
    while (s_places[i].pc != pc && s_places[i].pc != 0) {
        i = (i + 1) % PLACES;
    }
    Place& place = s_places[i];
    if (PSX_UNLIKELY(place.seen != g_code_changes)) {
        if (place.pc == 0) {
            place.pc = pc;
            s.places++;
        }
        const Code code = take_apart(pc, place.apart);
        if (code != place.code) {
            place.runs = nullptr;
            place.apart = 0;
            place.code = take_apart(pc, 0);
        }
        place.in_text = psx_game_address_in_text(pc) != 0;
        place.seen = g_code_changes;
    }
    return place;
}

// ---- Making runs ----

// Finds out what instructions cost: the rules of guest time pass over them, on a CPU that does
// nothing else, while real time stands aside.
class Meter {
  public:
    explicit Meter(const Way& way) : way_(way) {
        psx_cycle_count = 0;
        psx_next_service_cycle = UINT64_MAX;
        set_board(&cpu_, s_boards[way.board]);
    }
    ~Meter() {
        psx_cycle_count = now_;
        psx_next_service_cycle = deadline_;
    }
    Meter(const Meter&) = delete;

    // Returns the cycle at which the instruction does its work.
    uint32_t pass(Instruction in, bool misses, bool near) {
        if (misses) {
            psx_icache_charge_miss(&cpu_, in.pc());
        }
        const uint32_t cycle = cycles() + !covered();
        const uint32_t address = near ? PSX_SCRATCHPAD_BASE : 0;
        if (is_load(in)) {
            psx_cyc_load_timing(&cpu_, address, 4, in.rt(), 1u << in.rs());
            return cycle;
        }
        psx_cycle_count += psx_cyc_step_named(&cpu_, interpreter_named_registers(in.word));
        if (in.operation() == Operation::LWC2) {
            psx_cyc_readmem(&cpu_, address, 4, 1, CPU_NO_LOAD);
        } else if (reads_gte(in)) {
            cpu_.load_latency = std::exchange(way_.waiting, uint8_t(0));
            cpu_.load_issue_reg = uint8_t(in.rt());
            psx_cycle_count += cpu_.load_latency;
        }
        return cycle;
    }

    // Whether a load that is under way covers what comes next.
    bool covered() const { return cpu_.load_delay[cpu_.load_pending_reg] != 0; }
    uint32_t cycles() const { return uint32_t(psx_cycle_count); }
    Board board() const { return board_of(&cpu_); }

  private:
    const uint64_t now_ = psx_cycle_count, deadline_ = psx_next_service_cycle;
    Way way_;
    CPUState cpu_ = {};
};

// Whether this word is the first of a line, and the line is not cached.
bool misses_at(const Run& run, uint32_t word) {
    const uint32_t line = (run.address(word) >> 4) - (run.pc >> 4);
    return (word == 0 || run.address(word) % 16 == 0) && run.way.misses >> line & 1;
}

Instruction instruction_at(const Run& run, uint32_t word) {
    return {run.place->code.code[word], run.address(word)};
}

uint32_t pass(Meter& meter, const Run& run, uint32_t word) {
    return meter.pass(instruction_at(run, word), misses_at(run, word), run.way.near >> word & 1);
}

void write_steps(Run& run) {
    const Code& code = run.place->code;
    const uint32_t plain = code.words - (code.branches ? 2u : 0u);
    Meter meter(run.way);
    Step* next = run.steps;
    uint32_t wait = run.way.waiting;
    const auto add = [&](uint32_t word) {
        const Instruction in = instruction_at(run, word);
        const uint32_t cycle = pass(meter, run, word);
        if (!does_nothing(in)) {
            *next = make_step(in, run.way.near >> word & 1);
            next->word = uint8_t(word);
            next->cycle = uint8_t(cycle);
            if (reads_gte(in)) {
                next->value = std::exchange(wait, 0);
            } else if (in.operation() == Operation::MFHI || in.operation() == Operation::MFLO) {
                next->s = meter.covered();
            }
            next++;
        }
    };
    const auto fill = [&](uint32_t word) {
        if (misses_at(run, word)) {
            *next++ = make_fill(run.address(word));
        }
    };
    for (uint32_t word = 0; word < plain; word++) {
        add(word);
        fill(word);
    }
    if (code.branches) {
        const Instruction branch = instruction_at(run, plain);
        const uint32_t changed = result_register(instruction_at(run, plain + 1));
        const bool decides =
            !(branch.operation() >= Operation::BEQ || branch.operation() == Operation::REGIMM) ||
            (changed != 0 && (changed == branch.rs() || changed == branch.rt()));
        pass(meter, run, plain);
        if (decides && make_decision(branch).work) {
            *next = make_decision(branch);
            next++->word = uint8_t(plain);
        }
        add(plain + 1);
        fill(plain);
        fill(plain + 1);
        *next = make_branch(branch, decides);
    } else {
        *next = make_end();
    }
    // A diagnostic switch can make loads longer than a step can tell.
    run.cycles = meter.cycles() <= UINT8_MAX ? meter.cycles() : NEVER;
    const uint16_t board = number_of(meter.board());
    for (Exit& exit : run.exits) {
        exit = {.next = &s_unknown,
                .pc = run.address(code.words),
                .board = board,
                .words = code.words,
                .branched = code.branches};
    }
}

void write_exits(Run& run) {
    const Code& code = run.place->code;
    if (!code.branches) {
        return;
    }
    const Instruction branch = instruction_at(run, code.words - 2u);
    switch (branch.operation()) {
        case Operation::J:
        case Operation::JAL:
            run.exits[0].pc = branch.jump_target();
            break;
        case Operation::JR:
            break;  // `exit_to`
        default:
            run.exits[1].pc = branch.branch_target();
    }
}

// With exactly this way.
Run* make_run(Place& place, const Way& way) {
    if (place.code.words == 0 || is_full()) {
        return &s_unknown;
    }
    Run& run = s_runs[s.runs++];
    run.pc = place.pc;
    run.cache_changes = g_psx_icache_changes - 1;
    run.way = way;
    run.words = place.code.words;
    run.place = &place;
    run.other = place.runs;
    write_steps(run);
    write_exits(run);
    place.runs = &run;
    return &run;
}

constexpr uint8_t NO_LONGER = 0xFF;  // lines never miss like this

void forget_runs(Place& place) {
    for (Run* run = place.runs; run; run = run->other) {
        run->way.misses = NO_LONGER;
    }
    place.runs = nullptr;
}

uint32_t find_misses(uint32_t pc, uint32_t words) {
    uint32_t misses = 0, line = 1;
    const uint32_t end = pc + 4 * words;
    for (; pc < end; pc = (pc & ~15u) + 16, line <<= 1) {
        misses |= g_psx_icache_tv[(pc >> 2) & (PSX_ICACHE_SLOTS - 1)] == pc ? 0 : line;
    }
    return misses;
}

// Whether as much of a run's code is cached as it expects.
inline bool is_cached(Run& run) {
    if (run.cache_changes == g_psx_icache_changes) {
        return true;
    }
    const uint32_t misses = find_misses(run.pc, run.words);
    if (misses == 0 && run.way.misses == 0) {
        run.cache_changes = g_psx_icache_changes;
    }
    return misses == run.way.misses;
}

// The run that begins at a place with this scoreboard. Where its loads go shows itself on the way.
Run* run_at(Place& place, uint16_t board) {
    const uint8_t misses = uint8_t(find_misses(place.pc, place.code.words));
    for (Run* run = place.runs; run; run = run->other) {
        if (run->way.board == board && run->way.misses == misses) {
            return run;
        }
    }
    return make_run(place, {.board = board, .misses = misses});
}

// ---- On the way ----

// The run behind an exit that does not know it yet, if there was never anybody else who has code
// for that place, or wants to be asked.
__attribute__((noinline)) Run* find_next(const Run& from, Exit& exit) {
    if (is_full()) {
        return &s_unknown;
    }
    Place& place = place_at(exit.pc);
    if (place.came[exit.branched] != g_code_changes || place.in_text != from.place->in_text ||
        (exit.branched && psx_func_may_be_overridden(exit.pc))) {
        return &s_unknown;
    }
    exit.next = run_at(place, number_of(before_next(s_boards[exit.board])));
    exit.code_changes = g_code_changes;
    return exit.next;
}

// Goes from run to run until something else is due, or somebody wants to be asked. Returns the exit
// of the last one.
Exit* travel(CPUState* cpu, Run*& run, uint32_t stop, bool goes_on, uint32_t& instructions) {
    uint64_t now = psx_cycle_count;
    uint32_t words = 0, branches = 0;
    Exit* exit = &s.entrance;
    for (;;) {
        s.arrival = exit;
        const Passed passed = run->steps->work(cpu, run->steps, run, now);
        now = passed.cycle;
        exit = passed.exit;
        words += exit->words;
        branches += exit->branched;
        Run* next = exit->next;
        if (PSX_UNLIKELY(exit->code_changes != g_code_changes)) {
            next = find_next(*run, *exit);
        } else if (PSX_UNLIKELY(!is_cached(*next))) {
            next = exit->next = run_at(*next->place, next->way.board);
        }
        if (now + next->cycles >= psx_quiet_until || stop - next->pc < 4u * next->words ||
            !goes_on) {
            break;
        }
        run = next;
    }
    set_board(cpu, s_boards[exit->board]);
    psx_cycle_count = now;
    g_dirty_ram_insns_run += words;
    instructions += words - branches;
    return exit;
}

// So many words are done, and the interpreter goes on from there.
Passed leave_in_middle(const Run& run, uint32_t done, uint64_t begin) {
    Meter meter(run.way);
    for (uint32_t word = 0; word < done; word++) {
        pass(meter, run, word);
        if (misses_at(run, word)) {
            psx_icache_fill(run.address(word));
        }
    }
    s_boards[MIDDLE] = meter.board();
    s.middle = {.next = &s_unknown,
                .pc = run.address(done),
                .code_changes = g_code_changes,
                .board = MIDDLE,
                .words = uint8_t(done)};
    return {begin + meter.cycles(), &s.middle};
}

// The instruction that has to be repeated when this step can't be done: its branch, for one in a
// delay slot.
uint32_t whole_instruction(const Step* step, const Run* run) {
    const Code& code = run->place->code;
    return code.branches && step->word + 1u == code.words ? step->word - 1u : step->word;
}

}  // namespace

Passed leave_for_now(const Step* step, Run* run, uint64_t begin) {
    return leave_in_middle(*run, whole_instruction(step, run), begin);
}

Passed leave_always(const Step* step, Run* run, uint64_t begin) {
    Place& place = *run->place;
    const Passed passed = leave_for_now(step, run, begin);
    place.apart |= 1u << passed.exit->words;
    forget_runs(place);
    place.code = take_apart(place.pc, place.apart);
    return passed;
}

Passed leave_behind(CPUState* cpu, const Step* step, Run* run, uint64_t begin) {
    const uint32_t done = step->word + 1u;
    return done < run->words ? leave_in_middle(*run, done, begin)
                             : step[1].work(cpu, step + 1, run, begin);
}

Passed change_way(CPUState* cpu, const Step* step, Run* run, uint64_t begin, Way way) {
    Run* other = run->place->runs;
    while (other && other->way != way) {
        other = other->other;
    }
    if (!other) {
        other = make_run(*run->place, way);
    }
    if (other == run || begin + other->cycles >= psx_next_service_cycle) {
        return leave_for_now(step, run, begin);
    }
    s.arrival->next = other;  // probably the better guess next time
    const Step* same = other->steps + (step - run->steps);
    return same->work(cpu, same, other, begin);
}

Exit* exit_to(Run* run, uint32_t pc) {
    Exit& exit = run->exits[run->exits[0].pc != pc];
    if (exit.pc != pc) {
        exit.pc = pc;
        exit.code_changes = 0;
    }
    return &exit;
}

StraightRun straight_run(CPUState* cpu, uint32_t pc, uint32_t stop, StraightWay way) {
    if (PSX_UNLIKELY(is_full() || s.boards == 0)) {
        forget_everything();
    }
    if (PSX_UNLIKELY(cpu->cop0[COP0_SR] & PSX_SR_ISOLATE_CACHE)) {
        return {StraightRun::NOTHING, pc, 0};  // stores go to the cache
    }
    const uint32_t code_changes = g_code_changes;
    const bool goes_on = way != StraightWay::ALONE;
    Place* place = &place_at(pc);
    if (way >= StraightWay::PASSED) {
        place->came[way == StraightWay::LANDED] = code_changes;
    }
    uint32_t instructions = 0;
    const auto leave_at = [&](uint32_t next) {
        return StraightRun{instructions ? StraightRun::WENT_ON : StraightRun::NOTHING, next,
                           instructions};
    };
    for (;;) {
        const uint32_t words = place->code.words, before = instructions;
        uint32_t alone = words == 0 && place->code.goes_alone;  // instructions for the interpreter
        bool branched = false;
        if (words != 0 && stop - pc - 4 >= 4 * (words - 1)) {
            Run* run = run_at(*place, number_of(before_next(board_of(cpu))));
            if (psx_cycle_count + run->cycles < psx_next_service_cycle) {
                const Exit& exit = *travel(cpu, run, stop, goes_on, instructions);
                pc = exit.pc;
                branched = exit.branched;
                alone = &exit == &s.middle;
                if (branched && (exit.code_changes != g_code_changes || pc == stop || !goes_on ||
                                 psx_cycle_count >= psx_quiet_until)) {
                    const Instruction branch = instruction_at(*run, run->words - 2u);
                    cpu->pc = pc;
                    return {branch.operation() == Operation::JAL ? StraightRun::CALLED
                                                                 : StraightRun::MOVED,
                            branch.pc(), instructions};
                }
            } else {
                alone = words;
            }
        }
        for (; alone > 0 && g_code_changes == code_changes; alone--) {
            const uint32_t behind = pc + 4;
            const bool moved = exec_one_fetched(cpu, pc, fetch_word(pc), &pc);
            g_dirty_ram_insns_run++;
            instructions++;
            if (moved) {
                return {StraightRun::MOVED, pc, instructions};
            }
            if (pc != behind || !g_interpreter_may_hurry) {
                return leave_at(pc);
            }
        }
        if (instructions == before || pc == stop || !goes_on || g_code_changes != code_changes) {
            return leave_at(pc);
        }
        const bool in_text = place->in_text;
        place = &place_at(pc);
        if (place->came[branched] != code_changes || place->in_text != in_text) {
            return leave_at(pc);
        }
    }
}
