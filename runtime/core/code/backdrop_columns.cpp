#include "core/code/backdrop_columns.h"

#include <algorithm>
#include <cstdlib>
#include <optional>

#include "core/cpu/interpreter.h"
#include "core/cpu/mips_instruction.h"
#include "core/memory/address_map.h"

// What is looked for, with other registers and other code in between:
//
//     MULT  camera, 0x66666667
//     MFHI  column
//     SRA   column, 5                the camera's place / 80
//     OR    first, column, zero      one bound ...
//     LBU   last, distance(column)   ... and the other

namespace {

constexpr uint32_t RECIPROCAL = 0x66666667, SHIFT = 5;
constexpr uint32_t CAMERA = 0x1F800176;  // in the scratchpad

Instruction instruction_at(uint32_t place) {
    return {fetch_word(place), place};
}

bool is_load(const Instruction& in) {
    return in.operation() >= Operation::LB && in.operation() <= Operation::LWR;
}

uint32_t target_register(const Instruction& in) {
    return is_load(in) ? in.rt() : written_register(in);
}

// The one conditional branch to `target`; nothing when there are several.
std::optional<uint32_t> branch_to(uint32_t target, uint32_t first, uint32_t end) {
    std::optional<uint32_t> found;
    for (uint32_t place = first; place < end; place += 4) {
        const Instruction in = instruction_at(place);
        const Operation operation = in.operation();
        const bool is_branch = operation == Operation::REGIMM ||
                               (operation >= Operation::BEQ && operation <= Operation::BGTZ);
        if (is_branch && in.branch_target() == target) {
            if (found) {
                return std::nullopt;
            }
            found = place;
        }
    }
    return found;
}

// ---- Looking back: where a value comes from -----------------------------------------------------

// What wrote the register last before `end`.
std::optional<Instruction> writer_of(uint32_t reg, uint32_t first, uint32_t end) {
    constexpr uint32_t S0 = 16, S7 = 23;  // calls leave these alone
    while (end > first) {
        const uint32_t place = end - 4;
        if (place > first && instruction_at(place - 4).operation() == Operation::J) {
            const std::optional<uint32_t> branch = branch_to(end, first, place - 4);
            if (!branch) {
                return std::nullopt;
            }
            end = *branch + 8;  // with its delay slot
            continue;
        }
        const Instruction in = instruction_at(place);
        if (target_register(in) == reg) {
            return in;
        }
        const bool calls = in.operation() == Operation::JAL || in.operation() == Operation::JALR;
        if (calls && (reg < S0 || reg > S7)) {
            return std::nullopt;
        }
        end = place;
    }
    return std::nullopt;
}

std::optional<uint32_t> constant_in(uint32_t reg, uint32_t first, uint32_t end, int depth = 4) {
    if (reg == 0) {
        return 0;
    }
    const std::optional<Instruction> in = depth ? writer_of(reg, first, end) : std::nullopt;
    if (!in) {
        return std::nullopt;
    }
    const auto source = [&](uint32_t from) {
        return constant_in(from, first, in->pc(), depth - 1);
    };
    std::optional<uint32_t> value;
    switch (in->operation()) {
        case Operation::LUI:
            return in->immediate() << 16;
        case Operation::ORI:
            value = source(in->rs());
            return value ? std::optional(*value | in->immediate()) : std::nullopt;
        case Operation::ADDIU:
            value = source(in->rs());
            return value ? std::optional(*value + in->signed_immediate()) : std::nullopt;
        case Operation::ADDU:
        case Operation::OR:
            return in->rs() && in->rt() ? std::nullopt : source(in->rs() | in->rt());
        default:
            return std::nullopt;
    }
}

bool follows_camera(uint32_t reg, uint32_t first, uint32_t end, int depth = 8) {
    const std::optional<Instruction> in = reg && depth ? writer_of(reg, first, end) : std::nullopt;
    if (!in) {
        return false;
    }
    const auto source = [&](uint32_t from) {
        return follows_camera(from, first, in->pc(), depth - 1);
    };
    const Operation operation = in->operation();
    if (operation == Operation::LH || operation == Operation::LHU) {
        const std::optional<uint32_t> base = constant_in(in->rs(), first, in->pc());
        if (base && *base + in->signed_immediate() == CAMERA) {
            return true;
        }
    }
    if (operation == Operation::ADDU || operation == Operation::OR) {
        return source(in->rs()) || source(in->rt());
    }
    return (is_load(*in) || operation == Operation::SUBU) && source(in->rs());
}

bool divides_camera(const Instruction& product, uint32_t start) {
    constexpr uint32_t FARTHEST = 4 * 48;
    const uint32_t end = product.pc(), first = std::max(start, end - std::min(end, FARTHEST));
    const auto are = [=](uint32_t reciprocal, uint32_t camera) {
        return constant_in(reciprocal, first, end) == RECIPROCAL &&
               follows_camera(camera, first, end);
    };
    return are(product.rs(), product.rt()) || are(product.rt(), product.rs());
}

// ---- Looking ahead: what becomes of the quotient ------------------------------------------------

std::optional<Instruction> quotient_of(const Instruction& product) {
    constexpr uint32_t FARTHEST = 4 * 16;
    uint32_t high = 0;
    for (uint32_t place = product.pc() + 4; place <= product.pc() + FARTHEST; place += 4) {
        const Instruction in = instruction_at(place);
        if (in.transfers_control()) {
            break;
        }
        if (in.operation() == Operation::MFHI) {
            high = in.rd();
        } else if (in.operation() == Operation::SRA && high && in.rt() == high &&
                   in.shift() == SHIFT) {
            return in;
        }
    }
    return std::nullopt;
}

struct Use {
    uint32_t place;
    int32_t offset;
};

// The first two: each copies the quotient, or loads from where it points. False: there are fewer.
bool find_uses(const Instruction& quotient, Use (&uses)[2]) {
    constexpr uint32_t FARTHEST = 4 * 10;
    uint32_t reg = quotient.rd(), last = quotient.pc() + FARTHEST;
    int count = 0;
    for (uint32_t place = quotient.pc() + 4; place <= last && count < 2; place += 4) {
        const Instruction in = instruction_at(place);
        const Operation operation = in.operation();
        if (operation == Operation::J) {
            last = std::min(last, place + 4);
            continue;
        }
        if (in.transfers_control()) {
            break;
        }
        const bool adds = operation == Operation::ADDU || operation == Operation::OR;
        const bool reads = in.rs() == reg || (adds && in.rt() == reg);
        if (is_load(in) && reads) {
            uses[count++] = {place, int32_t(in.signed_immediate())};
        } else if (adds && reads && (in.rs() == 0 || in.rt() == 0)) {
            uses[count++] = {place, 0};
        } else if (operation == Operation::ADDU && reads) {
            reg = in.rd();  // a table begins there
            continue;
        }
        if (target_register(in) == reg) {
            break;
        }
    }
    return count == 2;
}

}  // namespace

BackdropBound find_backdrop_bound(uint32_t pc) {
    constexpr uint32_t AROUND = 512;  // bytes
    const uint32_t place = psx_physical(pc), start = place - std::min(place, AROUND);
    for (uint32_t at = start; at < place; at += 4) {
        const Instruction product = instruction_at(at);
        if (product.operation() != Operation::MULT || !divides_camera(product, start)) {
            continue;
        }
        const std::optional<Instruction> quotient = quotient_of(product);
        Use uses[2];
        if (!quotient || !find_uses(*quotient, uses)) {
            continue;
        }
        const int32_t distance = uses[1].offset - uses[0].offset;
        if (uses[0].place == place || uses[1].place == place) {
            return {std::abs(distance), (uses[1].place == place) == (distance > 0)};
        }
    }
    return {};
}
