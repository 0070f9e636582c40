// Exact values follow the instructions of interpreted code: through moves, loads, stores, and
// operations that only change bits which no coordinate uses; in CPU mode also through sums and
// through shifts between the halves of a word.
#include <utility>

#include "core/cpu/mips_instruction.h"
#include "core/cpu/pgxp_values.h"

namespace {

struct Half {
    int shift;
    uint16_t valid, loose;
    int32_t PgxpValue::*exact;

    uint32_t of(uint32_t word) const { return word >> shift & 0xFFFF; }
};
constexpr Half LOW = {0, PGXP_X_VALID, PGXP_X_LOOSE, &PgxpValue::x};
constexpr Half HIGH = {16, PGXP_Y_VALID, PGXP_Y_LOOSE, &PgxpValue::y};

PgxpValue moved(PgxpValue value, uint32_t word) {
    if (!pgxp_is_live(value)) {
        return pgxp_unknown(word);
    }
    pgxp_follow_word(value, word);
    return value;
}

const PgxpValue& value_of(uint32_t reg) {
    static const PgxpValue none = {};  // register 0, and no register at all
    return reg ? pgxp.registers[reg] : none;
}

bool has_depth(const PgxpValue& value) {
    return pgxp_is_live(value) && value.flags & PGXP_Z_VALID && value.z;
}

bool is_usable(const PgxpValue& value, const Half& half, uint32_t word) {
    return pgxp_is_live(value) && !(value.flags & PGXP_UNCLAMPED) && value.flags & half.valid &&
           half.of(value.value) == half.of(word);
}

struct Operand {
    const PgxpValue& value;
    uint32_t word;
};

// One half through a bitwise operation that leaves its 11 bits of coordinate alone.
bool carry(const Operand& from, const Half& half, uint32_t result, PgxpValue* to) {
    const uint32_t before = half.of(from.word), after = half.of(result);
    const int32_t exact = from.value.*half.exact;
    const bool loose = (from.value.flags & half.loose) != 0;
    if (!is_usable(from.value, half, from.word) ||
        !pgxp_agrees(exact, int16_t(before), loose, before) || ((before ^ after) & 0x7FF) != 0) {
        return false;
    }
    to->*half.exact = int32_t(uint32_t(exact) + ((after - before) << 16));
    to->flags |= half.valid | (from.value.flags & half.loose);
    return true;
}

PgxpValue bitwise(Operand a, Operand b, uint32_t result) {
    PgxpValue to = pgxp_unknown(result);
    const Operand& first = has_depth(b.value) && !has_depth(a.value) ? b : a;
    const Operand& second = &first == &a ? b : a;
    const Operand* sources[2] = {};
    for (const Half* half : {&LOW, &HIGH}) {
        const Operand*& source = sources[half == &HIGH];
        if (carry(first, *half, result, &to)) {
            source = &first;
        } else if (carry(second, *half, result, &to)) {
            source = &second;
        } else if (half->of(result) == 0) {
            to.flags |= half->valid;
        }
    }
    const Operand* both = sources[0] == sources[1] ? sources[0] : nullptr;
    if (both && has_depth(both->value) && !has_depth((both == &first ? second : first).value)) {
        to.z = both->value.z;
        to.flags |= PGXP_Z_VALID;
    }
    return to;
}

// Sums that carry nothing from one half to the other.
PgxpValue sum(Operand a, Operand b, int sign, uint32_t result) {
    const int32_t low = int32_t(LOW.of(a.word)) + sign * int32_t(LOW.of(b.word));
    const auto usable = [](const Operand& from) {
        return is_usable(from.value, LOW, from.word) || is_usable(from.value, HIGH, from.word);
    };
    if (low < 0 || low > 0xFFFF || LOW.of(result) != uint32_t(low) ||
        result != a.word + uint32_t(sign) * b.word || (!usable(a) && !usable(b))) {
        return pgxp_unknown(result);
    }
    PgxpValue to = pgxp_unknown(result);
    to.flags = PGXP_BOTH_VALID;
    for (const Half* half : {&LOW, &HIGH}) {
        const auto term = [half, &to](const Operand& from) {
            if (!is_usable(from.value, *half, from.word)) {
                return half->of(from.word) << 16;
            }
            to.flags |= from.value.flags & half->loose;
            return uint32_t(from.value.*half->exact);
        };
        to.*half->exact = int32_t(term(a) + uint32_t(sign) * term(b));
    }
    const auto takes_depth = [](const Operand& from, const Operand& other) {
        return has_depth(from.value) && from.value.value == from.word &&
               (from.value.flags & PGXP_BOTH_VALID) == PGXP_BOTH_VALID && !has_depth(other.value);
    };
    const Operand* deep = takes_depth(a, b) ? &a : sign > 0 && takes_depth(b, a) ? &b : nullptr;
    if (deep) {
        to.z = deep->value.z;
        to.flags |= PGXP_Z_VALID;
    }
    return to;
}

PgxpValue shifted(const Operand& from, bool left, uint32_t amount, uint32_t result) {
    PgxpValue to = pgxp_unknown(result);
    if (!pgxp.cpu_mode || amount != 16 || !pgxp_is_live(from.value)) {
        return to;
    }
    const Half &source = left ? LOW : HIGH, &target = left ? HIGH : LOW;
    to.flags = left ? PGXP_X_VALID : PGXP_Y_VALID;
    to.y = left ? 0 : int32_t(result & 0xFFFF0000);
    if (is_usable(from.value, source, from.word)) {
        to.*target.exact = from.value.*source.exact;
        to.flags |= target.valid | (from.value.flags & source.loose ? target.loose : 0);
    }
    return to;
}

PgxpValue special(Instruction in, uint32_t result, uint32_t a, uint32_t b) {
    const Operand s = {value_of(in.rs()), a}, t = {value_of(in.rt()), b};
    switch (in.word & 0x3F) {
        case 0x00:
        case 0x02:
        case 0x03:
        case 0x04:
        case 0x06:
        case 0x07:  // shifts: a is what rt holds, b the amount
            return shifted({value_of(in.rt()), a}, (in.word & 3) == 0, b & 31, result);
        case 0x10:
            return pgxp.cpu_mode ? moved(pgxp.registers[PGXP_HI], result) : pgxp_unknown(result);
        case 0x12:
            return pgxp.cpu_mode ? moved(pgxp.registers[PGXP_LO], result) : pgxp_unknown(result);
        case 0x20:
        case 0x21:
        case 0x22:
        case 0x23: {
            const bool adds = (in.word & 0x3F) < 0x22;
            if (in.rt() == 0 || (adds && in.rs() == 0)) {
                return moved(in.rt() == 0 ? s.value : t.value, result);
            }
            return pgxp.cpu_mode ? sum(s, t, adds ? 1 : -1, result) : pgxp_unknown(result);
        }
        case 0x25:
            if (in.rs() == 0 || in.rt() == 0) {
                return moved(in.rt() == 0 ? s.value : t.value, result);
            }
            [[fallthrough]];
        case 0x24:
        case 0x26:
        case 0x27:
            return bitwise(s, t, result);
        default:
            return pgxp_unknown(result);
    }
}

PgxpValue immediate(Instruction in, uint32_t result, uint32_t a, uint32_t b) {
    const Operand s = {value_of(in.rs()), a};
    static const PgxpValue none = {};
    switch (in.word >> 26) {
        case 0x08:
        case 0x09:
            if ((in.word & 0xFFFF) == 0) {
                return moved(s.value, result);
            }
            return pgxp.cpu_mode && pgxp_is_live(s.value)
                       ? (int32_t(b) < 0 ? sum(s, {none, 0 - b}, -1, result)
                                         : sum(s, {none, b}, 1, result))
                       : pgxp_unknown(result);
        case 0x0C:
        case 0x0D:
        case 0x0E: {
            PgxpValue to = bitwise(s, {none, 0}, result);
            if (in.word >> 26 == 0x0D && LOW.of(a) == 0 && !(to.flags & PGXP_X_VALID)) {
                to.x = int32_t((in.word & 0xFFFF) << 16);
                to.flags |= PGXP_X_VALID;
            }
            return to;
        }
        case 0x0F: {
            PgxpValue to = pgxp_unknown(result);
            to.y = int32_t(result & 0xFFFF0000);
            to.flags = PGXP_BOTH_VALID;
            return to;
        }
        default:
            return pgxp_unknown(result);
    }
}

// LWL, LWR, SWL and SWR that take the whole word.
bool is_whole_word(uint32_t opcode, uint32_t address) {
    return opcode == 0x23 || opcode == 0x2B ||
           ((opcode == 0x22 || opcode == 0x2A) && (address & 3) == 3) ||
           ((opcode == 0x26 || opcode == 0x2E) && (address & 3) == 0);
}

constexpr int SXY2 = 14, SXYP = 15;

void keep_fifo(uint32_t reg) {
    if (reg == SXYP) {
        pgxp.gte_data[SXY2] = pgxp.gte_data[SXYP];
    } else if (reg == SXY2) {
        pgxp.gte_data[SXYP] = pgxp.gte_data[SXY2];
    }
}

}  // namespace

void psx_pgxp_alu(CPUState*, uint32_t word, uint32_t result, uint32_t a, uint32_t b) {
    const Instruction in(word, 0);
    if (word >> 26 != 0) {
        if (in.rt()) {
            pgxp.registers[in.rt()] = immediate(in, result, a, b);
        }
        return;
    }
    const uint32_t function = word & 0x3F;
    if (function == 0x11 || function == 0x13) {  // MTHI, MTLO
        pgxp.registers[function == 0x11 ? PGXP_HI : PGXP_LO] =
            pgxp.cpu_mode ? moved(value_of(in.rs()), result) : pgxp_unknown(result);
    } else if (in.rd()) {
        pgxp.registers[in.rd()] = special(in, result, a, b);
    }
}

void psx_pgxp_muldiv(CPUState*, uint32_t, uint32_t hi, uint32_t lo, uint32_t, uint32_t) {
    pgxp.registers[PGXP_HI] = pgxp_unknown(hi);
    pgxp.registers[PGXP_LO] = pgxp_unknown(lo);
}

void psx_pgxp_load(CPUState*, uint32_t word, uint32_t address, uint32_t value) {
    const Instruction in(word, 0);
    const uint32_t opcode = word >> 26;
    if (in.rt() == 0) {
        return;
    }
    PgxpValue& to = pgxp.registers[in.rt()];
    PgxpValue* slot = pgxp_slot_to_change(address);
    if (is_whole_word(opcode, address)) {
        if (slot) {
            pgxp_follow_word(*slot, value);
        }
        to = slot && pgxp_is_live(*slot) ? *slot : pgxp_unknown(value);
        return;
    }
    to = pgxp_unknown(value);
    if (opcode == 0x21 || opcode == 0x25) {  // LH, LHU
        to.y = int32_t(value & 0xFFFF0000);
        to.flags = PGXP_Y_VALID;
        const Half& half = address & 2 ? HIGH : LOW;
        if (slot && is_usable(*slot, half, value << half.shift)) {
            to.x = slot->*half.exact;
            to.flags = uint16_t(PGXP_BOTH_VALID | (slot->flags & half.loose ? PGXP_X_LOOSE : 0));
        }
    }
}

void psx_pgxp_store(CPUState*, uint32_t word, uint32_t address, uint32_t value) {
    const Instruction in(word, 0);
    const uint32_t opcode = word >> 26;
    PgxpValue* slot = pgxp_slot_to_change(address);
    if (!slot) {
        return;
    }
    const PgxpValue& from = value_of(in.rt());
    if (is_whole_word(opcode, address)) {
        *slot = moved(from, value);
        return;
    }
    if (opcode != 0x28 && opcode != 0x29) {
        slot->generation = 0;
        return;
    }
    const Half& half = address & 2 ? HIGH : LOW;
    if (!pgxp_is_live(*slot)) {
        if (opcode == 0x28) {
            return;
        }
        *slot = pgxp_unknown(0);
    }
    const uint32_t mask = opcode == 0x28 ? 0xFF : 0xFFFF;
    const uint32_t shift = address % 4 * 8;
    slot->value = (slot->value & ~(mask << shift)) | (value & mask) << shift;
    slot->flags = uint16_t(slot->flags & ~(half.valid | half.loose | PGXP_Z_VALID |
                                           PGXP_HAS_PROJECTION | PGXP_UNCLAMPED));
    slot->z = 0;
    if (opcode == 0x29 && is_usable(from, LOW, value)) {
        slot->*half.exact = from.x;
        slot->flags |= half.valid | (from.flags & PGXP_X_LOOSE ? half.loose : 0);
    }
}

void psx_pgxp_cop2(CPUState*, uint32_t word, uint32_t value, uint32_t address) {
    const Instruction in(word, 0);
    switch (word >> 26) {
        case 0x32:  // LWC2
            if (PgxpValue* slot = pgxp_slot_to_change(address)) {
                pgxp_follow_word(*slot, value);
                pgxp.gte_data[in.rt()] = pgxp_is_live(*slot) ? *slot : pgxp_unknown(value);
                keep_fifo(in.rt());
            }
            return;
        case 0x3A:  // SWC2
            if (PgxpValue* slot = pgxp_slot_to_change(address)) {
                *slot = moved(pgxp.gte_data[in.rt()], value);
            }
            return;
        default:
            break;
    }
    switch (in.rs()) {
        case 0:  // MFC2
        case 2:  // CFC2
            if (in.rt()) {
                pgxp.registers[in.rt()] =
                    in.rs() == 0 ? moved(pgxp.gte_data[in.rd()], value) : pgxp_unknown(value);
            }
            return;
        case 4:  // MTC2
            pgxp.gte_data[in.rd()] = moved(value_of(in.rt()), value);
            keep_fifo(in.rd());
            return;
        default:
            return;
    }
}

void pgxp_gte_reg_written(uint32_t reg, uint32_t value) {
    if (pgxp.suppressed || reg >= 32) {
        return;
    }
    PgxpValue* data = pgxp.gte_data;
    if (reg == SXYP) {
        data[12] = data[13];
        data[13] = data[SXY2];
    }
    data[reg] = pgxp_unknown(value);
    keep_fifo(reg);
}

// Products and sums of the GTE have no exact value of their own.
void pgxp_gte_op_end(uint32_t) {}

void pgxp_gte_mvmva(const PgxpMvmva* command) {
    for (int i = 0; i < 3; ++i) {
        pgxp.gte_data[9 + i] = pgxp_unknown(uint32_t(command->ir[i]));
        pgxp.gte_data[25 + i] = pgxp_unknown(uint32_t(command->mac[i]));
    }
}
