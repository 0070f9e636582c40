#include "core/cpu/straight_steps.h"

#include <cstring>

#include "core/code/code_coherence.h"
#include "core/cpu/arithmetic.h"
#include "core/cpu/gte.h"
#include "core/cpu/interpreter.h"
#include "core/cpu/operations.h"
#include "core/memory/memory_bus.h"
#include "core/time/unit_latency.h"

using namespace operations;

namespace {

// Every function here ends in one of these, or returns its own step when it has done nothing.
inline const Step* go_on(CPUState* cpu, const Step* step, const Stretch& in) {
    return step[1].work(cpu, step + 1, in);
}

const Step* nothing(CPUState* cpu, const Step* step, const Stretch& in) {
    return go_on(cpu, step, in);
}

const Step* stop(CPUState*, const Step* step, const Stretch&) {
    return step;
}

// ---- Arithmetic ----

template <auto compute>
const Step* of_registers(CPUState* cpu, const Step* step, const Stretch& in) {
    cpu->gpr[step->d] = compute(cpu->gpr[step->s], cpu->gpr[step->t]);
    return go_on(cpu, step, in);
}

template <auto compute>
const Step* shift_by_register(CPUState* cpu, const Step* step, const Stretch& in) {
    cpu->gpr[step->d] = compute(cpu->gpr[step->t], cpu->gpr[step->s] & 31);
    return go_on(cpu, step, in);
}

template <auto compute>
const Step* shift_by_constant(CPUState* cpu, const Step* step, const Stretch& in) {
    cpu->gpr[step->d] = compute(cpu->gpr[step->t], step->value);
    return go_on(cpu, step, in);
}

template <auto compute>
const Step* of_immediate(CPUState* cpu, const Step* step, const Stretch& in) {
    cpu->gpr[step->t] = compute(cpu->gpr[step->s], step->value);
    return go_on(cpu, step, in);
}

const Step* load_upper(CPUState* cpu, const Step* step, const Stretch& in) {
    cpu->gpr[step->t] = step->value << 16;
    return go_on(cpu, step, in);
}

template <auto compute, auto latency>
const Step* multiply_or_divide(CPUState* cpu, const Step* step, const Stretch& in) {
    const uint32_t a = cpu->gpr[step->s];
    psx_cycle_count = in.cycle_of(step);
    const PsxHiLo result = compute(a, cpu->gpr[step->t]);
    cpu->hi = result.hi;
    cpu->lo = result.lo;
    cpu->muldiv_busy_until = psx_cycle_count + latency(a);
    return go_on(cpu, step, in);
}

uint32_t division_latency(uint32_t) {
    return PSX_DIV_LATENCY;
}

template <auto from>
const Step* move_result(CPUState* cpu, const Step* step, const Stretch& in) {
    if (cpu->muldiv_busy_until > in.cycle_of(step)) {
        return step;
    }
    cpu->gpr[step->d] = cpu->*from;
    return go_on(cpu, step, in);
}

// ---- Memory ----

uint32_t address_of(const CPUState* cpu, const Step* step) {
    return cpu->gpr[step->s] + step->value;
}

template <typename Type>
bool is_in_ram(uint32_t address) {
    return (address & (0x5F800000u | (sizeof(Type) - 1))) == 0;
}

template <typename Type, bool near>
bool fetch(uint32_t address, Type* value) {
    if (near ? !psx_scratchpad_load_is_direct(address, sizeof(Type)) : !is_in_ram<Type>(address)) {
        return false;
    }
    memcpy(value,
           near ? g_psx_scratchpad + (address & (PSX_SCRATCHPAD_BYTES - 1))
                : g_psx_ram + (address & g_psx_ram_mask),
           sizeof *value);
    return true;
}

template <typename Type>
inline const Step* put(CPUState* cpu, const Step* step, const Stretch& in, Type value) {
    const uint32_t sr = cpu->cop0[COP0_SR], address = address_of(cpu, step);
    if (PSX_LIKELY(is_in_ram<Type>(address) && psx_ram_store_is_direct(sr, address))) {
        memcpy(g_psx_ram + (address & g_psx_ram_mask), &value, sizeof value);
    } else if (psx_scratchpad_store_is_direct(sr, address, sizeof value)) {
        memcpy(g_psx_scratchpad + (address & (PSX_SCRATCHPAD_BYTES - 1)), &value, sizeof value);
    } else if (is_in_ram<Type>(address) && !(sr & PSX_SR_ISOLATE_CACHE)) {
        psx_cycle_count = in.cycle_of(step);
        g_debug_last_store_pc = in.pc_of(step);
        const uint32_t generation = g_code_changes;
        (sizeof value == 1   ? cpu->write8
         : sizeof value == 2 ? cpu->write16
                             : cpu->write32)(address, value);
        return g_code_changes == generation ? go_on(cpu, step, in) : step + 1;
    } else {
        return step;
    }
    g_debug_last_store_pc = in.pc_of(step);
    return go_on(cpu, step, in);
}

template <typename Type, auto extend, bool near>
const Step* load(CPUState* cpu, const Step* step, const Stretch& in) {
    Type value;
    if (!fetch<Type, near>(address_of(cpu, step), &value)) {
        return step;
    }
    cpu->gpr[step->t] = extend(value);
    return go_on(cpu, step, in);
}

template <typename Type>
const Step* store(CPUState* cpu, const Step* step, const Stretch& in) {
    return put(cpu, step, in, Type(cpu->gpr[step->t]));
}

// ---- The geometry coprocessor ----

bool gte_is_busy(const CPUState* cpu, const Step* step, const Stretch& in) {
    psx_cycle_count = in.cycle_of(step);
    return cpu->gte_busy_until > psx_cycle_count;
}

const Step* gte_command(CPUState* cpu, const Step* step, const Stretch& in) {
    if (gte_is_busy(cpu, step, in)) {
        return step;
    }
    psx_hle_gte_execute(cpu, step->value);
    cpu->gte_busy_until = psx_cycle_count + psx_gte_cmd_latency(step->value);
    return go_on(cpu, step, in);
}

template <auto read>
const Step* move_from_gte(CPUState* cpu, const Step* step, const Stretch& in) {
    if (gte_is_busy(cpu, step, in)) {
        return step;
    }
    cpu->gpr[step->t] = read(cpu, step->d);
    return go_on(cpu, step, in);
}

template <auto write>
const Step* move_to_gte(CPUState* cpu, const Step* step, const Stretch& in) {
    if (gte_is_busy(cpu, step, in)) {
        return step;
    }
    write(cpu, step->d, cpu->gpr[step->t]);
    return go_on(cpu, step, in);
}

template <bool near>
const Step* load_to_gte(CPUState* cpu, const Step* step, const Stretch& in) {
    uint32_t value;
    if (gte_is_busy(cpu, step, in) || !fetch<uint32_t, near>(address_of(cpu, step), &value)) {
        return step;
    }
    gte_write_data(cpu, step->t, value);
    return go_on(cpu, step, in);
}

const Step* store_from_gte(CPUState* cpu, const Step* step, const Stretch& in) {
    return gte_is_busy(cpu, step, in) ? step : put(cpu, step, in, gte_read_data(cpu, step->t));
}

// ---- The table ----

enum class Value : uint8_t { SIGNED, UNSIGNED, SHIFT, COMMAND };

struct Row {
    Step::Work work;
    Value value;
    Step::Timing timing;
};

struct Table {
    Row rows[uint32_t(Operation::COUNT)] = {};
    Row near[uint32_t(Operation::COUNT)] = {};

    constexpr Table() {
        using enum Operation;
        using enum Value;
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
        set(ADDI, of_immediate<add>);
        set(ADDIU, of_immediate<add>);
        set(SLTI, of_immediate<less>);
        set(SLTIU, of_immediate<below>);
        set(ANDI, of_immediate<both>, UNSIGNED);
        set(ORI, of_immediate<either>, UNSIGNED);
        set(XORI, of_immediate<one_of>, UNSIGNED);
        set(LUI, load_upper, UNSIGNED);
        set(MFHI, move_result<&CPUState::hi>);
        set(MFLO, move_result<&CPUState::lo>);
        set(MULT, multiply_or_divide<psx_multiply_signed, psx_mult_latency_s>);
        set(MULTU, multiply_or_divide<psx_multiply_unsigned, psx_mult_latency_u>);
        set(DIV, multiply_or_divide<psx_divide_signed, division_latency>);
        set(DIVU, multiply_or_divide<psx_divide_unsigned, division_latency>);
        set_load<uint8_t, signed_byte>(LB);
        set_load<uint8_t, as_it_is>(LBU);
        set_load<uint16_t, signed_half>(LH);
        set_load<uint16_t, as_it_is>(LHU);
        set_load<uint32_t, as_it_is>(LW);
        set(SB, store<uint8_t>);
        set(SH, store<uint16_t>);
        set(SW, store<uint32_t>);
        set(SWC2, store_from_gte);
        rows[uint32_t(LWC2)] = {load_to_gte<false>, SIGNED, Step::GTE_LOAD};
        near[uint32_t(LWC2)] = {load_to_gte<true>, SIGNED, Step::GTE_LOAD_NEAR};
    }

  private:
    constexpr void set(Operation operation, Step::Work work, Value value = Value::SIGNED) {
        rows[uint32_t(operation)] = {work, value, Step::PLAIN};
    }
    template <typename Type, auto extend>
    constexpr void set_load(Operation operation) {
        rows[uint32_t(operation)] = {load<Type, extend, false>, Value::SIGNED, Step::LOAD};
        near[uint32_t(operation)] = {load<Type, extend, true>, Value::SIGNED, Step::LOAD_NEAR};
    }
};

constexpr Table TABLE;

constexpr Row gte_row(uint32_t form) {
    switch (form) {
        case 0:
            return {move_from_gte<gte_read_data>, Value::SIGNED, Step::FROM_GTE};
        case 2:
            return {move_from_gte<gte_read_ctrl>, Value::SIGNED, Step::FROM_GTE};
        case 4:
            return {move_to_gte<gte_write_data>, Value::SIGNED, Step::PLAIN};
        case 6:
            return {move_to_gte<gte_write_ctrl>, Value::SIGNED, Step::PLAIN};
        default:
            return form >= 16 ? Row{gte_command, Value::COMMAND, Step::PLAIN} : Row{};
    }
}

uint32_t value_of(Instruction in, Value value) {
    switch (value) {
        case Value::SIGNED:
            return in.signed_immediate();
        case Value::UNSIGNED:
            return in.immediate();
        case Value::SHIFT:
            return in.shift();
        default:
            return in.word & 0x1FFFFFF;
    }
}

bool reads_clock(Instruction in) {
    using enum Operation;
    const Operation operation = in.operation();
    return (operation >= MFHI && operation <= DIVU) || operation == COP2 || operation == LWC2 ||
           operation == SWC2;
}

// Register 0 keeps its value.
bool writes_zero(Instruction in, const Row& row) {
    using enum Operation;
    switch (row.timing) {
        case Step::LOAD:
        case Step::LOAD_NEAR:
        case Step::FROM_GTE:
            return in.rt() == 0;
        case Step::PLAIN:
            return in.operation() < SB && in.operation() != COP2 &&
                   !(in.operation() >= MULT && in.operation() <= DIVU) && written_register(in) == 0;
        default:
            return false;
    }
}

}  // namespace

const Step NO_STEP = {.work = stop};

bool Step::is_workable() const {
    return work != stop;
}

Step make_step(Instruction in, bool near) {
    const uint32_t operation = uint32_t(in.operation());
    const Row& other = near ? TABLE.near[operation] : Row{};
    const Row row = in.operation() == Operation::COP2 ? gte_row(in.rs())
                    : other.work                      ? other
                                                      : TABLE.rows[operation];
    Step step = {.work = row.work,
                 .value = value_of(in, row.value),
                 .s = uint8_t(in.rs()),
                 .t = uint8_t(in.rt()),
                 .d = uint8_t(in.rd()),
                 .timing = row.timing};
    if (!row.work) {
        step.work = stop;
    } else if (writes_zero(in, row)) {
        step.work = row.timing != Step::PLAIN || reads_clock(in) ? stop : nothing;
    }
    return step;
}
