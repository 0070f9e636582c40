#include "core/cpu/straight_steps.h"

#include <cstring>

#include "core/code/code_coherence.h"
#include "core/cpu/arithmetic.h"
#include "core/cpu/gte.h"
#include "core/cpu/operations.h"
#include "core/memory/memory_bus.h"
#include "core/time/instruction_cache.h"
#include "core/time/unit_latency.h"

using namespace operations;

namespace {

// Every function here ends in one of these, or leaves the run.
inline Passed go_on(CPUState* cpu, const Step* step, Run* run, uint64_t begin) {
    return step[1].work(cpu, step + 1, run, begin);
}

// ---- Arithmetic ----

template <auto compute>
Passed of_registers(CPUState* cpu, const Step* step, Run* run, uint64_t begin) {
    cpu->gpr[step->value] = compute(cpu->gpr[step->s], cpu->gpr[step->t]);
    return go_on(cpu, step, run, begin);
}

template <auto compute>
Passed shift_by_register(CPUState* cpu, const Step* step, Run* run, uint64_t begin) {
    cpu->gpr[step->value] = compute(cpu->gpr[step->t], cpu->gpr[step->s] & 31);
    return go_on(cpu, step, run, begin);
}

template <auto compute>
Passed shift_by_constant(CPUState* cpu, const Step* step, Run* run, uint64_t begin) {
    cpu->gpr[step->value] = compute(cpu->gpr[step->t], step->s);
    return go_on(cpu, step, run, begin);
}

template <auto compute>
Passed of_immediate(CPUState* cpu, const Step* step, Run* run, uint64_t begin) {
    cpu->gpr[step->t] = compute(cpu->gpr[step->s], step->value);
    return go_on(cpu, step, run, begin);
}

Passed load_constant(CPUState* cpu, const Step* step, Run* run, uint64_t begin) {
    cpu->gpr[step->t] = step->value;
    return go_on(cpu, step, run, begin);
}

template <auto compute, auto latency>
Passed multiply_or_divide(CPUState* cpu, const Step* step, Run* run, uint64_t begin) {
    const uint32_t a = cpu->gpr[step->s];
    const PsxHiLo result = compute(a, cpu->gpr[step->t]);
    cpu->hi = result.hi;
    cpu->lo = result.lo;
    cpu->muldiv_busy_until = begin + step->cycle + latency(a);
    return go_on(cpu, step, run, begin);
}

uint32_t division_latency(uint32_t) {
    return PSX_DIV_LATENCY;
}

// Whether a run that waits so long is over before a device is due.
bool has_time(const Run* run, uint64_t begin, uint64_t wait) {
    return begin + run->cycles + wait < psx_next_service_cycle;
}

// `s`: an earlier load would cover a part of the wait.
template <auto from>
Passed move_result(CPUState* cpu, const Step* step, Run* run, uint64_t begin) {
    const uint64_t now = begin + step->cycle;
    if (cpu->muldiv_busy_until > now) {
        const uint64_t wait = cpu->muldiv_busy_until - now;
        if (wait == 1) {  // the last cycle costs nothing
            cpu->muldiv_busy_until = now;
        } else if (step->s || !has_time(run, begin, wait)) {
            return leave_for_now(step, run, begin);
        } else {
            begin += wait;
        }
    }
    cpu->gpr[step->value] = cpu->*from;
    return go_on(cpu, step, run, begin);
}

template <auto to>
Passed set_result(CPUState* cpu, const Step* step, Run* run, uint64_t begin) {
    cpu->*to = cpu->gpr[step->s];
    return go_on(cpu, step, run, begin);
}

// ---- Memory ----

inline uint32_t address_of(const CPUState* cpu, const Step* step) {
    return cpu->gpr[step->s] + step->value;
}

template <typename Type>
inline bool is_in_ram(uint32_t address) {
    return (address & (0x5F800000u | (sizeof(Type) - 1))) == 0;
}

template <typename Type>
inline bool is_in_scratchpad(uint32_t address) {
    return (address & (0x7FFFFC00u | (sizeof(Type) - 1))) == PSX_SCRATCHPAD_BASE;
}

template <typename Type, bool near>
inline bool lies_there(uint32_t address) {
    return near ? is_in_scratchpad<Type>(address) : is_in_ram<Type>(address);
}

template <typename Type, bool near>
inline Type fetch(uint32_t address) {
    Type value;
    memcpy(&value,
           near ? g_psx_scratchpad + (address & (PSX_SCRATCHPAD_BYTES - 1))
                : g_psx_ram + (address & g_psx_ram_mask),
           sizeof value);
    return value;
}

// A load whose data does not lie where this run expects it: on the `other_side` or at a port.
__attribute__((noinline)) Passed look_elsewhere(CPUState* cpu, const Step* step, Run* run,
                                                uint64_t begin, bool other_side) {
    if (!other_side) {
        return leave_always(step, run, begin);
    }
    Way way = run->way;
    way.near ^= uint16_t(1u << step->word);
    return change_way(cpu, step, run, begin, way);
}

template <typename Type, auto extend, bool near>
Passed load(CPUState* cpu, const Step* step, Run* run, uint64_t begin) {
    const uint32_t address = address_of(cpu, step);
    if (PSX_UNLIKELY((!lies_there<Type, near>(address)))) {
        return look_elsewhere(cpu, step, run, begin, lies_there<Type, !near>(address));
    }
    cpu->gpr[step->t] = extend(fetch<Type, near>(address));
    return go_on(cpu, step, run, begin);
}

template <auto merge, bool near>
Passed load_part(CPUState* cpu, const Step* step, Run* run, uint64_t begin) {
    const uint32_t address = address_of(cpu, step), word = address & ~3u;
    if (PSX_UNLIKELY((!lies_there<uint32_t, near>(word)))) {
        return look_elsewhere(cpu, step, run, begin, lies_there<uint32_t, !near>(word));
    }
    cpu->gpr[step->t] = merge(address, cpu->gpr[step->t], fetch<uint32_t, near>(word));
    return go_on(cpu, step, run, begin);
}

// Whether nobody wants to see stores into this page.
inline bool holds_only_data(uint32_t address) {
    return g_code_page_interest[(address & g_psx_ram_mask) >> CODE_PAGE_SHIFT] == 0;
}

// A store into RAM that may hold code there, or to a port.
template <typename Type>
__attribute__((noinline)) Passed put_elsewhere(CPUState* cpu, const Step* step, Run* run,
                                               uint64_t begin, uint32_t address, Type value) {
    if (!is_in_ram<Type>(address)) {
        return leave_always(step, run, begin);
    }
    psx_cycle_count = begin + step->cycle;
    const uint32_t code_changes = g_code_changes;
    (sizeof value == 1   ? cpu->write8
     : sizeof value == 2 ? cpu->write16
                         : cpu->write32)(address, value);
    return g_code_changes == code_changes ? go_on(cpu, step, run, begin)
                                          : leave_behind(cpu, step, run, begin);
}

template <typename Type>
inline Passed put(CPUState* cpu, const Step* step, Run* run, uint64_t begin, uint32_t address,
                  Type value) {
    g_debug_last_store_pc = run->address(step->word);
    if (PSX_LIKELY(is_in_ram<Type>(address) && holds_only_data(address))) {
        memcpy(g_psx_ram + (address & g_psx_ram_mask), &value, sizeof value);
    } else if (PSX_LIKELY(is_in_scratchpad<Type>(address))) {
        memcpy(g_psx_scratchpad + (address & (PSX_SCRATCHPAD_BYTES - 1)), &value, sizeof value);
    } else {
        return put_elsewhere(cpu, step, run, begin, address, value);
    }
    return go_on(cpu, step, run, begin);
}

template <typename Type>
Passed store(CPUState* cpu, const Step* step, Run* run, uint64_t begin) {
    return put(cpu, step, run, begin, address_of(cpu, step), Type(cpu->gpr[step->t]));
}

template <auto merge>
Passed store_part(CPUState* cpu, const Step* step, Run* run, uint64_t begin) {
    const uint32_t address = address_of(cpu, step), word = address & ~3u;
    const bool near = is_in_scratchpad<uint32_t>(word);
    if (!near && !is_in_ram<uint32_t>(word)) {
        return leave_always(step, run, begin);
    }
    const uint32_t old = near ? fetch<uint32_t, true>(word) : fetch<uint32_t, false>(word);
    return put(cpu, step, run, begin, word, merge(address, cpu->gpr[step->t], old));
}

// ---- The geometry coprocessor ----

// How long it still works on a command.
inline uint64_t gte_wait(const CPUState* cpu, const Step* step, uint64_t begin) {
    const uint64_t now = begin + step->cycle;
    return cpu->gte_busy_until > now ? cpu->gte_busy_until - now : 0;
}

// Runs `work` when the unit is free; the run takes so much longer.
inline Passed when_free(CPUState* cpu, const Step* step, Run* run, uint64_t begin, auto work) {
    const uint64_t wait = gte_wait(cpu, step, begin);
    if (PSX_UNLIKELY(wait != 0 && !has_time(run, begin, wait))) {
        return leave_for_now(step, run, begin);
    }
    return work(begin + wait);
}

Passed gte_command(CPUState* cpu, const Step* step, Run* run, uint64_t begin) {
    return when_free(cpu, step, run, begin, [=](uint64_t from) {
        psx_cycle_count = from + step->cycle;
        psx_hle_gte_execute(cpu, step->value);
        cpu->gte_busy_until = psx_cycle_count + psx_gte_cmd_latency(step->value);
        return go_on(cpu, step, run, from);
    });
}

// What is read arrives like a load, after the wait. `value`: the wait of this run.
template <auto read>
Passed move_from_gte(CPUState* cpu, const Step* step, Run* run, uint64_t begin) {
    const uint64_t wait = gte_wait(cpu, step, begin);
    if (PSX_UNLIKELY(wait != step->value)) {
        Way way = run->way;
        way.waiting = uint8_t(wait);
        return change_way(cpu, step, run, begin, way);
    }
    cpu->gpr[step->t] = read(cpu, step->s);
    return go_on(cpu, step, run, begin);
}

template <auto write>
Passed move_to_gte(CPUState* cpu, const Step* step, Run* run, uint64_t begin) {
    return when_free(cpu, step, run, begin, [=](uint64_t from) {
        write(cpu, step->s, cpu->gpr[step->t]);
        return go_on(cpu, step, run, from);
    });
}

template <bool near>
Passed load_to_gte(CPUState* cpu, const Step* step, Run* run, uint64_t begin) {
    const uint32_t address = address_of(cpu, step);
    if (PSX_UNLIKELY((!lies_there<uint32_t, near>(address)))) {
        return look_elsewhere(cpu, step, run, begin, lies_there<uint32_t, !near>(address));
    }
    return when_free(cpu, step, run, begin, [=](uint64_t from) {
        gte_write_data(cpu, step->t, fetch<uint32_t, near>(address));
        return go_on(cpu, step, run, from);
    });
}

Passed store_from_gte(CPUState* cpu, const Step* step, Run* run, uint64_t begin) {
    return when_free(cpu, step, run, begin, [=](uint64_t from) {
        return put(cpu, step, run, from, address_of(cpu, step), gte_read_data(cpu, step->t));
    });
}

// ---- Ways out ----

inline Passed leave(Run* run, uint64_t begin, Exit* exit) {
    return {begin + run->cycles, exit};
}

Passed end(CPUState*, const Step*, Run* run, uint64_t begin) {
    return leave(run, begin, &run->exits[0]);
}

template <auto compare>
Passed branch(CPUState* cpu, const Step* step, Run* run, uint64_t begin) {
    const bool taken = compare(int32_t(cpu->gpr[step->s]), int32_t(cpu->gpr[step->t]));
    return leave(run, begin, &run->exits[taken]);
}

uint32_t
    s_decision;  // from before a delay slot: whether the branch is taken, or where the jump goes

template <auto compare>
Passed decide(CPUState* cpu, const Step* step, Run* run, uint64_t begin) {
    s_decision = compare(int32_t(cpu->gpr[step->s]), int32_t(cpu->gpr[step->t]));
    return go_on(cpu, step, run, begin);
}

Passed branch_as_decided(CPUState*, const Step*, Run* run, uint64_t begin) {
    return leave(run, begin, &run->exits[s_decision]);
}

Passed aim(CPUState* cpu, const Step* step, Run* run, uint64_t begin) {
    s_decision = cpu->gpr[step->s];
    return s_decision % 4 == 0 ? go_on(cpu, step, run, begin) : leave_for_now(step, run, begin);
}

Passed jump_as_aimed(CPUState*, const Step*, Run* run, uint64_t begin) {
    return leave(run, begin, exit_to(run, s_decision));
}

constexpr auto negative = [](int32_t a, int32_t) { return a < 0; };
constexpr auto not_negative = [](int32_t a, int32_t) { return a >= 0; };

struct BranchWork {
    Step::Work at_once, decision;
};

template <auto compare>
constexpr BranchWork BRANCH_WORK = {branch<compare>, decide<compare>};

BranchWork branch_work(Instruction in) {
    switch (in.operation()) {
        case Operation::BEQ:
            return BRANCH_WORK<equal>;
        case Operation::BNE:
            return BRANCH_WORK<unequal>;
        case Operation::BLEZ:
            return BRANCH_WORK<not_positive>;
        case Operation::BGTZ:
            return BRANCH_WORK<positive>;
        default:
            return in.rt() & 1 ? BRANCH_WORK<not_negative> : BRANCH_WORK<negative>;
    }
}

Passed fill(CPUState* cpu, const Step* step, Run* run, uint64_t begin) {
    psx_icache_fill(step->value);
    return go_on(cpu, step, run, begin);
}

// ---- The table ----

// What the fields of a step hold.
enum class Form : uint8_t {
    REGISTERS,  // value: rd
    SHIFT,      // value: rd, s: how far
    SIGNED,     // value: an immediate
    UNSIGNED,
    UPPER,
    COMMAND,
    MOVE,  // s: the other unit's register
};

struct Row {
    Step::Work work;
    Form form;
};

struct Table {
    Row rows[uint32_t(Operation::COUNT)] = {};
    Row near[uint32_t(Operation::COUNT)] = {};

    constexpr Table() {
        using enum Operation;
        using enum Form;
        set(SLL, shift_by_constant<left>, SHIFT);
        set(SRL, shift_by_constant<right>, SHIFT);
        set(SRA, shift_by_constant<right_signed>, SHIFT);
        set(SLLV, shift_by_register<left>);
        set(SRLV, shift_by_register<right>);
        set(SRAV, shift_by_register<right_signed>);
        set(ADD, of_registers<add>);
        set(ADDU, of_registers<add>);
        set(SUB, of_registers<subtract>);
        set(SUBU, of_registers<subtract>);
        set(AND, of_registers<both>);
        set(OR, of_registers<either>);
        set(XOR, of_registers<one_of>);
        set(NOR, of_registers<neither>);
        set(SLT, of_registers<less>);
        set(SLTU, of_registers<below>);
        set(ADDI, of_immediate<add>, SIGNED);
        set(ADDIU, of_immediate<add>, SIGNED);
        set(SLTI, of_immediate<less>, SIGNED);
        set(SLTIU, of_immediate<below>, SIGNED);
        set(ANDI, of_immediate<both>, UNSIGNED);
        set(ORI, of_immediate<either>, UNSIGNED);
        set(XORI, of_immediate<one_of>, UNSIGNED);
        set(LUI, load_constant, UPPER);
        set(MFHI, move_result<&CPUState::hi>);
        set(MFLO, move_result<&CPUState::lo>);
        set(MTHI, set_result<&CPUState::hi>);
        set(MTLO, set_result<&CPUState::lo>);
        set(MULT, multiply_or_divide<psx_multiply_signed, psx_mult_latency_s>);
        set(MULTU, multiply_or_divide<psx_multiply_unsigned, psx_mult_latency_u>);
        set(DIV, multiply_or_divide<psx_divide_signed, division_latency>);
        set(DIVU, multiply_or_divide<psx_divide_unsigned, division_latency>);
        set_load(LB, load<uint8_t, signed_byte, false>, load<uint8_t, signed_byte, true>);
        set_load(LBU, load<uint8_t, as_it_is, false>, load<uint8_t, as_it_is, true>);
        set_load(LH, load<uint16_t, signed_half, false>, load<uint16_t, signed_half, true>);
        set_load(LHU, load<uint16_t, as_it_is, false>, load<uint16_t, as_it_is, true>);
        set_load(LW, load<uint32_t, as_it_is, false>, load<uint32_t, as_it_is, true>);
        set_load(LWL, load_part<psx_merge_lwl, false>, load_part<psx_merge_lwl, true>);
        set_load(LWR, load_part<psx_merge_lwr, false>, load_part<psx_merge_lwr, true>);
        set_load(LWC2, load_to_gte<false>, load_to_gte<true>);
        set(SB, store<uint8_t>, SIGNED);
        set(SH, store<uint16_t>, SIGNED);
        set(SW, store<uint32_t>, SIGNED);
        set(SWL, store_part<psx_merge_swl>, SIGNED);
        set(SWR, store_part<psx_merge_swr>, SIGNED);
        set(SWC2, store_from_gte, SIGNED);
    }

  private:
    constexpr void set(Operation operation, Step::Work work, Form form = Form::REGISTERS) {
        rows[uint32_t(operation)] = {work, form};
    }
    constexpr void set_load(Operation operation, Step::Work far_work, Step::Work near_work) {
        rows[uint32_t(operation)] = {far_work, Form::SIGNED};
        near[uint32_t(operation)] = {near_work, Form::SIGNED};
    }
};

constexpr Table TABLE;

constexpr Row gte_row(uint32_t form) {
    switch (form) {
        case 0:
            return {move_from_gte<gte_read_data>, Form::MOVE};
        case 2:
            return {move_from_gte<gte_read_ctrl>, Form::MOVE};
        case 4:
            return {move_to_gte<gte_write_data>, Form::MOVE};
        case 6:
            return {move_to_gte<gte_write_ctrl>, Form::MOVE};
        default:
            return form >= 16 ? Row{gte_command, Form::COMMAND} : Row{};
    }
}

Row row_of(Instruction in, bool near) {
    const uint32_t operation = uint32_t(in.operation());
    return in.operation() == Operation::COP2    ? gte_row(in.rs())
           : near && TABLE.near[operation].work ? TABLE.near[operation]
                                                : TABLE.rows[operation];
}

}  // namespace

Step make_step(Instruction in, bool near) {
    const Row row = row_of(in, near);
    Step step = {.work = row.work, .value = in.rd(), .s = uint8_t(in.rs()), .t = uint8_t(in.rt())};
    switch (row.form) {
        case Form::REGISTERS:
            break;
        case Form::SHIFT:
            step.s = uint8_t(in.shift());
            break;
        case Form::SIGNED:
            step.value = in.signed_immediate();
            break;
        case Form::UNSIGNED:
            step.value = in.immediate();
            break;
        case Form::UPPER:
            step.value = in.immediate() << 16;
            break;
        case Form::COMMAND:
            step.value = in.word & 0x1FFFFFF;
            break;
        case Form::MOVE:
            step.value = 0;
            step.s = uint8_t(in.rd());
            break;
    }
    return step;
}

Step make_decision(Instruction in) {
    const uint8_t s = uint8_t(in.rs()), t = uint8_t(in.rt());
    switch (in.operation()) {
        case Operation::J:
            return {};
        case Operation::JAL:
            return {.work = load_constant, .value = in.pc() + 8, .t = GPR_RA};
        case Operation::JR:
            return {.work = aim, .s = s};
        default:
            return {.work = branch_work(in).decision, .s = s, .t = t};
    }
}

Step make_branch(Instruction in, bool decided) {
    switch (in.operation()) {
        case Operation::J:
        case Operation::JAL:
            return make_end();
        case Operation::JR:
            return {.work = jump_as_aimed};
        default:
            return {.work = decided ? branch_as_decided : branch_work(in).at_once,
                    .s = uint8_t(in.rs()),
                    .t = uint8_t(in.rt())};
    }
}

Step make_end() {
    return {.work = end};
}

Step make_fill(uint32_t pc) {
    return {.work = fill, .value = pc};
}
