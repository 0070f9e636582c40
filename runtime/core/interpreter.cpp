#include "core/interpreter.h"

#include <cstring>
#include <initializer_list>

#include "core/boundary_probe.h"
#include "core/cycles.h"
#include "core/exceptions.h"
#include "core/executed_code.h"
#include "core/gte.h"
#include "core/instruction_cache.h"
#include "core/interpreter_sites.h"
#include "core/load_timing.h"
#include "core/memory_bus.h"
#include "core/mod_code_sites.h"
#include "core/modified_ram.h"
#include "core/pgxp.h"
#include "core/precise_slices.h"
#include "core/traps.h"
#include "core/unit_latency.h"
#include "guest/compiled_code.h"
#include "mods/mod_hooks.h"

// Every instruction is decoded by one table-driven switch over its function code or its primary
// opcode. Two copies of the switch exist: the plain one, and one that also serves the hooks and
// precision tracking. Which one runs is decided per instruction by a single test.
//
// An instruction in a delay slot runs inside its branch. When it raises an exception, the exception
// wins: the guest returns to the branch, and the branch takes no effect.

InterpreterAbort g_interpreter_abort;
uint64_t g_dirty_ram_aborts;
uint64_t g_dirty_ram_insns_run;

namespace {

DirtyRamLoadDelay s_load_delay;

enum : uint32_t { COP0_BADVADDR = 8 };
constexpr uint32_t CAUSE_SOFTWARE_BITS = 0x300;
constexpr uint32_t CAUSE_CODE_MASK = 0x7C;
constexpr uint32_t CAUSE_IN_DELAY_SLOT = 0x80000000;

// SPECIAL instructions count by their function code, the others by 64 + primary opcode.
enum Operation : uint32_t {
    SLL = 0,
    SRL = 2,
    SRA = 3,
    SLLV = 4,
    SRLV = 6,
    SRAV = 7,
    JR = 8,
    JALR = 9,
    SYSCALL = 12,
    BREAK = 13,
    MFHI = 16,
    MTHI = 17,
    MFLO = 18,
    MTLO = 19,
    MULT = 24,
    MULTU = 25,
    DIV = 26,
    DIVU = 27,
    ADD = 32,
    ADDU = 33,
    SUB = 34,
    SUBU = 35,
    AND = 36,
    OR = 37,
    XOR = 38,
    NOR = 39,
    SLT = 42,
    SLTU = 43,
    REGIMM = 64 + 1,
    J = 64 + 2,
    JAL = 64 + 3,
    BEQ = 64 + 4,
    BNE = 64 + 5,
    BLEZ = 64 + 6,
    BGTZ = 64 + 7,
    ADDI = 64 + 8,
    ADDIU = 64 + 9,
    SLTI = 64 + 10,
    SLTIU = 64 + 11,
    ANDI = 64 + 12,
    ORI = 64 + 13,
    XORI = 64 + 14,
    LUI = 64 + 15,
    COP0 = 64 + 16,
    COP2 = 64 + 18,
    LB = 64 + 32,
    LH = 64 + 33,
    LWL = 64 + 34,
    LW = 64 + 35,
    LBU = 64 + 36,
    LHU = 64 + 37,
    LWR = 64 + 38,
    SB = 64 + 40,
    SH = 64 + 41,
    SWL = 64 + 42,
    SW = 64 + 43,
    SWR = 64 + 46,
    LWC2 = 64 + 50,
    SWC2 = 64 + 58,
    OPERATION_COUNT = 128
};

struct Instruction {
    uint32_t word;

    Operation operation() const {
        uint32_t opcode = word >> 26;
        return Operation(opcode ? 64 + opcode : word & 0x3F);
    }
    uint32_t rs() const { return (word >> 21) & 31; }
    uint32_t rt() const { return (word >> 16) & 31; }
    uint32_t rd() const { return (word >> 11) & 31; }
    uint32_t shift() const { return (word >> 6) & 31; }
    uint32_t code() const { return (word >> 6) & 0xFFFFF; }  // of SYSCALL and BREAK
    uint32_t immediate() const { return word & 0xFFFF; }
    uint32_t signed_immediate() const { return uint32_t(int32_t(int16_t(word))); }
    uint32_t branch_target(uint32_t pc) const { return pc + 4 + (signed_immediate() << 2); }
    uint32_t jump_target(uint32_t pc) const {
        return ((pc + 4) & 0xF0000000u) | ((word & 0x03FFFFFFu) << 2);
    }

    bool transfers_control() const {
        uint32_t opcode = word >> 26;
        return (opcode >= 1 && opcode <= 7) || (opcode == 0 && (word & 0x3E) == JR);
    }
    bool is_load() const { return word - 0x80000000u < 0x1C000000u; }  // LB to LWR
};

// The registers that an instruction reads or writes, for the load-delay scoreboard. Timed loads are
// left out: their own functions step the scoreboard.
enum : uint8_t { RS = 1, RT = 2, RD = 4, R31 = 8, BY_FORM = 0x40, TIMED_LOAD = 0x80 };

struct RoleTable {
    uint8_t roles[OPERATION_COUNT] = {};

    constexpr RoleTable() {
        auto set = [this](uint8_t value, std::initializer_list<uint32_t> operations) {
            for (uint32_t operation : operations) {
                roles[operation] = value;
            }
        };
        set(RT | RD, {SLL, SRL, SRA});
        set(RS | RT | RD, {SLLV, SRLV, SRAV, ADD, ADDU, SUB, SUBU, AND, OR, XOR, NOR, SLT, SLTU});
        set(RS, {JR, MTHI, MTLO, BLEZ, BGTZ, LWC2, SWC2});
        set(RS | RD, {JALR});
        set(RD, {MFHI, MFLO});
        set(RS | RT, {MULT, MULTU, DIV, DIVU, BEQ, BNE, ADDI, ADDIU, SLTI, SLTIU, ANDI, ORI, XORI,
                      SB, SH, SWL, SW, SWR});
        set(R31, {JAL});
        set(RT, {LUI});
        set(BY_FORM, {REGIMM, COP0, COP2});
        set(TIMED_LOAD, {LB, LH, LWL, LW, LBU, LHU, LWR});
    }
};
constexpr RoleTable ROLES;

int refuse(uint32_t pc, uint32_t word, const char* reason) {
    g_interpreter_abort = {1, pc, word, reason};
    g_dirty_ram_aborts++;
    return 1;
}

bool is_kernel_or_rom(uint32_t pc) {
    uint32_t physical = pc & 0x1FFFFFFFu;
    return physical < 0x10000u || physical - 0x1FC00000u < PSX_BIOS_ROM_BYTES;
}

uint32_t roles_by_form(Instruction in) {
    constexpr uint32_t LINKS = 16;    // of REGIMM's rt
    constexpr uint32_t COMMAND = 16;  // of a coprocessor's rs
    if (in.operation() == REGIMM) {
        return in.rt() & LINKS ? RS | R31 : RS;
    }
    return in.rs() & COMMAND ? 0 : RT;
}

bool touches(Instruction in, uint32_t roles, uint32_t reg) {
    if (roles & BY_FORM) {
        roles = roles_by_form(in);
    }
    return ((roles & RS) && in.rs() == reg) || ((roles & RT) && in.rt() == reg) ||
           ((roles & RD) && in.rd() == reg) || ((roles & R31) && reg == GPR_RA);
}

// psx_cyc_step for a decoded instruction. Only the pending load can still absorb cycles, so no
// other register's slot needs a look.
void step_scoreboard(CPUState* cpu, Instruction in, uint32_t roles) {
    const uint32_t pending = cpu->load_pending_reg;
    uint8_t& overlap = cpu->load_delay[pending];
    if (overlap == 0) {
        psx_native_span_charge(1);
    } else {
        overlap = pending != 0 && touches(in, roles, pending) ? 0 : overlap - 1;
    }
    psx_cyc_retire(cpu, cpu->load_issue_reg);
}

int address_error(CPUState* cpu, uint32_t code, uint32_t address, uint32_t pc, uint32_t epc) {
    cpu->cop0[COP0_BADVADDR] = address;
    interpreter_enter_exception(cpu, code, epc, epc != pc);
    return 1;
}

uint32_t merge_lwl(uint32_t old, uint32_t word, uint32_t address) {
    uint32_t shift = 24 - 8 * (address & 3);
    return (word << shift) | (old & ~(0xFFFFFFFFu << shift));
}

uint32_t merge_lwr(uint32_t old, uint32_t word, uint32_t address) {
    uint32_t shift = 8 * (address & 3);
    return (word >> shift) | (old & ~(0xFFFFFFFFu >> shift));
}

uint32_t merge_swl(uint32_t word, uint32_t value, uint32_t address) {
    uint32_t shift = 24 - 8 * (address & 3);
    return (value >> shift) | (word & ~(0xFFFFFFFFu >> shift));
}

uint32_t merge_swr(uint32_t word, uint32_t value, uint32_t address) {
    uint32_t shift = 8 * (address & 3);
    return (value << shift) | (word & ~(0xFFFFFFFFu << shift));
}

void divide(CPUState* cpu, uint32_t dividend, uint32_t divisor) {
    if (divisor == 0) {
        cpu->lo = int32_t(dividend) < 0 ? 1 : 0xFFFFFFFFu;
        cpu->hi = dividend;
    } else if (dividend == 0x80000000u && divisor == 0xFFFFFFFFu) {
        cpu->lo = 0x80000000u;
        cpu->hi = 0;
    } else {
        cpu->lo = uint32_t(int32_t(dividend) / int32_t(divisor));
        cpu->hi = uint32_t(int32_t(dividend) % int32_t(divisor));
    }
}

void divide_unsigned(CPUState* cpu, uint32_t dividend, uint32_t divisor) {
    cpu->lo = divisor ? dividend / divisor : 0xFFFFFFFFu;
    cpu->hi = divisor ? dividend % divisor : dividend;
}

int execute(CPUState* cpu, uint32_t pc, uint32_t word, uint32_t epc, uint32_t* next);

// Runs the instruction after a branch. False when control is elsewhere now: the instruction raised
// an exception or was refused, and the branch must leave cpu->pc alone.
bool delay_slot(CPUState* cpu, uint32_t branch_pc) {
    uint32_t pc = branch_pc + 4;
    Instruction in{fetch_word(pc)};
    if (in.transfers_control()) {
        refuse(pc, in.word, "control-transfer in delay slot");
        return false;
    }
    g_dirty_ram_insns_run++;
    uint32_t next;
    return !execute(cpu, pc, in.word, branch_pc, &next);
}

// A write to SR or Cause can make a software interrupt due at once. In a delay slot, and where the
// caller looks after every instruction, the next check takes it.
int software_interrupt(CPUState* cpu, uint32_t pc, uint32_t epc) {
    uint32_t sr = cpu->cop0[COP0_SR];
    if (!(sr & cpu->cop0[COP0_CAUSE] & CAUSE_SOFTWARE_BITS) || !(sr & 1) || epc != pc ||
        g_precise_mode) {
        return 0;
    }
    dirty_ram_ld_delay_flush(cpu);
    cpu->pc = g_dirty_safe_resume_pc = pc + 4;
    psx_check_interrupts(cpu);
    g_dirty_safe_resume_pc = 0;
    return cpu->pc != 0 && cpu->pc != pc + 4;
}

#define INLINE __attribute__((always_inline))

// `hooked`: something besides the guest program may act on instructions. `fetched` is the word in
// RAM; `in` may carry another immediate. `epc` is where an exception returns to: pc, or the branch
// whose delay slot this is.
template <bool hooked>
int execute_operation(CPUState* cpu, uint32_t pc, Instruction in, uint32_t fetched, uint32_t epc,
                      uint32_t* next) {
    uint32_t* const r = cpu->gpr;
    const uint32_t rs = r[in.rs()];
    const uint32_t rt = r[in.rt()];

    auto put = [&](uint32_t reg, uint32_t value, uint32_t a, uint32_t b) INLINE {
        if constexpr (hooked) {
            if (g_interpreter_sites_live) {
                value = interpreter_site_result(cpu, pc, in.word, value);
            }
            if (g_pgxp_active) {
                psx_pgxp_alu(cpu, in.word, value, a, b);
            }
        }
        r[reg] = value;
        r[0] = 0;
        return 0;
    };
    auto branch = [&](bool taken) INLINE {
        if constexpr (hooked) {
            if (g_interpreter_sites_live) {
                taken = interpreter_site_branch(cpu, pc, in.word, taken);
            }
        }
        if (delay_slot(cpu, pc)) {
            cpu->pc = taken ? in.branch_target(pc) : pc + 8;
        }
        return 1;
    };
    auto data_address = [&]() INLINE {
        uint32_t address = rs + in.signed_immediate();
        if constexpr (hooked) {
            if (g_psx_mod_instruction_hooks) {
                address = psx_mod_memory_address(cpu, pc, fetched, address);
            }
        }
        return address;
    };
    auto loaded = [&](uint32_t address, uint32_t value) INLINE {
        if constexpr (hooked) {
            if (g_interpreter_sites_live) {
                value = interpreter_site_load(pc, value);
            }
            if (g_pgxp_active) {
                psx_pgxp_load(cpu, in.word, address, value);
            }
        }
        r[in.rt()] = value;
        r[0] = 0;
        return 0;
    };
    auto store = [&](void (*write)(uint32_t, uint32_t), uint32_t address, uint32_t value) INLINE {
        g_debug_last_store_pc = pc;
        write(address, value);
        if constexpr (hooked) {
            if (g_pgxp_active) {
                psx_pgxp_store(cpu, in.word, address, value);
            }
        }
        return 0;
    };
    auto multiplied = [&](uint64_t product, uint32_t latency) INLINE {
        cpu->hi = uint32_t(product >> 32);
        cpu->lo = uint32_t(product);
        psx_muldiv_set(cpu, latency);
        if constexpr (hooked) {
            if (g_pgxp_active) {
                psx_pgxp_muldiv(cpu, in.word, cpu->hi, cpu->lo, rs, rt);
            }
        }
        return 0;
    };
    auto moved_cop2 = [&](uint32_t value, uint32_t address) INLINE {
        if constexpr (hooked) {
            if (g_pgxp_active) {
                psx_pgxp_cop2(cpu, in.word, value, address);
            }
        }
        return 0;
    };
    auto move_to_hi_lo = [&](uint32_t& target) INLINE {
        target = rs;
        if constexpr (hooked) {
            if (g_pgxp_active) {
                psx_pgxp_alu(cpu, in.word, rs, rs, 0);
            }
        }
        return 0;
    };

    switch (in.operation()) {
        case SLL:
            return put(in.rd(), rt << in.shift(), rt, in.shift());
        case SRL:
            return put(in.rd(), rt >> in.shift(), rt, in.shift());
        case SRA:
            return put(in.rd(), uint32_t(int32_t(rt) >> in.shift()), rt, in.shift());
        case SLLV:
            return put(in.rd(), rt << (rs & 31), rt, rs);
        case SRLV:
            return put(in.rd(), rt >> (rs & 31), rt, rs);
        case SRAV:
            return put(in.rd(), uint32_t(int32_t(rt) >> (rs & 31)), rt, rs);

        case JR:
            if (rs & 3) {
                return address_error(cpu, EXCEPTION_LOAD_ADDRESS, rs, pc, epc);
            }
            if (delay_slot(cpu, pc)) {
                cpu->pc = rs;
            }
            return 1;
        case JALR:
            if (rs & 3) {
                return address_error(cpu, EXCEPTION_LOAD_ADDRESS, rs, pc, epc);
            }
            r[in.rd()] = pc + 8;
            r[0] = 0;
            if (!delay_slot(cpu, pc)) {
                return 1;
            }
            if (in.rd() != GPR_RA) {
                cpu->pc = rs;
                return 1;
            }
            return interp_call(cpu, pc, rs, 1, next);

        case SYSCALL:
            cpu->pc = epc;
            if (!psx_syscall(cpu, in.code())) {
                return 0;
            }
            if (epc != pc) {
                cpu->cop0[COP0_CAUSE] |= CAUSE_IN_DELAY_SLOT;
            }
            return 1;
        case BREAK:
            psx_break(cpu, in.code(), pc);

        case MFHI:
            psx_muldiv_stall(cpu);
            return put(in.rd(), cpu->hi, cpu->hi, 0);
        case MFLO:
            psx_muldiv_stall(cpu);
            return put(in.rd(), cpu->lo, cpu->lo, 0);
        case MTHI:
            return move_to_hi_lo(cpu->hi);
        case MTLO:
            return move_to_hi_lo(cpu->lo);
        case MULT:
            return multiplied(uint64_t(int64_t(int32_t(rs)) * int32_t(rt)), psx_mult_latency_s(rs));
        case MULTU:
            return multiplied(uint64_t(rs) * rt, psx_mult_latency_u(rs));
        case DIV:
            divide(cpu, rs, rt);
            return multiplied(uint64_t(cpu->hi) << 32 | cpu->lo, PSX_DIV_LATENCY);
        case DIVU:
            divide_unsigned(cpu, rs, rt);
            return multiplied(uint64_t(cpu->hi) << 32 | cpu->lo, PSX_DIV_LATENCY);

        case ADD:  // overflow does not trap here
        case ADDU:
            return put(in.rd(), rs + rt, rs, rt);
        case SUB:
        case SUBU:
            return put(in.rd(), rs - rt, rs, rt);
        case AND:
            return put(in.rd(), rs & rt, rs, rt);
        case OR:
            return put(in.rd(), rs | rt, rs, rt);
        case XOR:
            return put(in.rd(), rs ^ rt, rs, rt);
        case NOR:
            return put(in.rd(), ~(rs | rt), rs, rt);
        case SLT:
            return put(in.rd(), int32_t(rs) < int32_t(rt), 0, 0);
        case SLTU:
            return put(in.rd(), rs < rt, 0, 0);

        case REGIMM: {
            enum : uint32_t { BLTZ = 0, BGEZ = 1, LINKS = 16 };
            if ((in.rt() & ~LINKS) > BGEZ) {
                return refuse(pc, in.word, "REGIMM rt");
            }
            if (in.rt() & LINKS) {
                r[GPR_RA] = pc + 8;
            }
            return branch((int32_t(rs) < 0) == ((in.rt() & 1) == BLTZ));
        }
        case J:
            if (delay_slot(cpu, pc)) {
                cpu->pc = in.jump_target(pc);
            }
            return 1;
        case JAL:
            r[GPR_RA] = pc + 8;
            if (!delay_slot(cpu, pc)) {
                return 1;
            }
            return interp_call(cpu, pc, in.jump_target(pc), 0, next);
        case BEQ:
            return branch(rs == rt);
        case BNE:
            return branch(rs != rt);
        case BLEZ:
            return branch(int32_t(rs) <= 0);
        case BGTZ:
            return branch(int32_t(rs) > 0);

        case ADDI:  // overflow does not trap here
        case ADDIU:
            return put(in.rt(), rs + in.signed_immediate(), rs, in.signed_immediate());
        case SLTI:
            return put(in.rt(), int32_t(rs) < int32_t(in.signed_immediate()), 0, 0);
        case SLTIU:
            return put(in.rt(), rs < in.signed_immediate(), 0, 0);
        case ANDI:
            return put(in.rt(), rs & in.immediate(), rs, in.immediate());
        case ORI:
            return put(in.rt(), rs | in.immediate(), rs, in.immediate());
        case XORI:
            return put(in.rt(), rs ^ in.immediate(), rs, in.immediate());
        case LUI:
            return put(in.rt(), in.immediate() << 16, 0, 0);

        case COP0: {
            enum : uint32_t { MFC0 = 0, CFC0 = 2, MTC0 = 4, CTC0 = 6, COMMAND = 16, RFE = 16 };
            uint32_t& reg = cpu->cop0[in.rd()];
            switch (in.rs()) {
                case MFC0:
                case CFC0:
                    cpu->load_latency = 0;
                    cpu->load_issue_reg = uint8_t(in.rt());
                    return put(in.rt(), reg, 0, 0);
                case MTC0:
                case CTC0:
                    psx_mtc0(cpu, in.rd(), rt);
                    if (in.rd() == COP0_CAUSE || in.rd() == COP0_SR) {
                        return software_interrupt(cpu, pc, epc);
                    }
                    return 0;
                case COMMAND:
                    if ((in.word & 0x3F) == RFE) {
                        psx_rfe(cpu);
                        return 0;
                    }
                    break;
            }
            return refuse(pc, in.word, "COP0 op");
        }
        case COP2: {
            enum : uint32_t { MFC2 = 0, CFC2 = 2, MTC2 = 4, CTC2 = 6, COMMAND = 16 };
            if (in.rs() >= COMMAND) {
                gte_execute(cpu, in.word & 0x1FFFFFF);
                return 0;
            }
            switch (in.rs()) {
                case MFC2:
                case CFC2: {
                    psx_gte_read(cpu, in.rt());
                    uint32_t value =
                        in.rs() == MFC2 ? gte_read_data(cpu, in.rd()) : gte_read_ctrl(cpu, in.rd());
                    r[in.rt()] = value;
                    r[0] = 0;
                    return moved_cop2(value, 0);
                }
                case MTC2:
                    psx_gte_stall(cpu);
                    gte_write_data(cpu, in.rd(), rt);
                    return moved_cop2(rt, 0);
                case CTC2:
                    psx_gte_stall(cpu);
                    gte_write_ctrl(cpu, in.rd(), rt);
                    return moved_cop2(rt, 0);
            }
            return refuse(pc, in.word, "COP2 op");
        }

        case LB: {
            uint32_t address = data_address();
            uint32_t value = psx_cyc_load_byte(cpu, address, in.rt(), 1u << in.rs());
            return loaded(address, uint32_t(int32_t(int8_t(value))));
        }
        case LBU: {
            uint32_t address = data_address();
            return loaded(address, psx_cyc_load_byte(cpu, address, in.rt(), 1u << in.rs()));
        }
        case LH:
        case LHU: {
            uint32_t address = data_address();
            if (address & 1) {
                return address_error(cpu, EXCEPTION_LOAD_ADDRESS, address, pc, epc);
            }
            uint32_t value = psx_cyc_load_half(cpu, address, in.rt(), 1u << in.rs());
            return loaded(address,
                          in.operation() == LH ? uint32_t(int32_t(int16_t(value))) : value);
        }
        case LW: {
            uint32_t address = data_address();
            if (address & 3) {
                return address_error(cpu, EXCEPTION_LOAD_ADDRESS, address, pc, epc);
            }
            return loaded(address, psx_cyc_load_word(cpu, address, in.rt(), 1u << in.rs()));
        }
        case LWL: {
            uint32_t address = data_address();
            uint32_t word = psx_cyc_load_word(cpu, address & ~3u, in.rt(), 1u << in.rs());
            return loaded(address, merge_lwl(rt, word, address));
        }
        case LWR: {
            uint32_t address = data_address();
            uint32_t word = psx_cyc_load_word(cpu, address & ~3u, in.rt(), 1u << in.rs());
            return loaded(address, merge_lwr(rt, word, address));
        }

        case SB:
            return store(cpu->write8, data_address(), rt & 0xFF);
        case SH: {
            uint32_t address = data_address();
            if (address & 1) {
                return address_error(cpu, EXCEPTION_STORE_ADDRESS, address, pc, epc);
            }
            uint32_t value = rt & 0xFFFF;
            if constexpr (hooked) {
                if (g_interpreter_sites_live) {
                    value = interpreter_site_store(pc, value);
                }
            }
            return store(cpu->write16, address, value);
        }
        case SW: {
            uint32_t address = data_address();
            if (address & 3) {
                return address_error(cpu, EXCEPTION_STORE_ADDRESS, address, pc, epc);
            }
            return store(cpu->write32, address, rt);
        }
        case SWL:
        case SWR: {
            uint32_t address = data_address();
            uint32_t word = cpu->read32(address & ~3u);
            word =
                in.operation() == SWL ? merge_swl(word, rt, address) : merge_swr(word, rt, address);
            g_debug_last_store_pc = pc;
            cpu->write32(address & ~3u, word);
            if constexpr (hooked) {
                if (g_pgxp_active) {
                    psx_pgxp_store(cpu, in.word, address, word);
                }
            }
            return 0;
        }

        case LWC2: {
            uint32_t address = data_address();
            psx_gte_stall(cpu);
            uint32_t value = psx_cyc_lwc2_read(cpu, address);
            gte_write_data(cpu, in.rt(), value);
            return moved_cop2(value, address);
        }
        case SWC2: {
            uint32_t address = data_address();
            psx_gte_stall(cpu);
            uint32_t value = gte_read_data(cpu, in.rt());
            g_debug_last_store_pc = pc;
            cpu->write32(address, value);
            if constexpr (hooked) {
                if (g_pgxp_active) {
                    pgxp_store_gte_reg(address, in.rt());
                }
            }
            return moved_cop2(value, address);
        }

        default:
            // The CPU passes over unknown SPECIAL functions.
            return in.word >> 26 ? refuse(pc, in.word, "primary opcode") : 0;
    }
}

bool hooks_live() {
    return (g_psx_mod_instruction_hooks | uint32_t(g_psx_mod_immediate_live) |
            uint32_t(g_psx_draw_distance_clamp_live) | uint32_t(g_interpreter_sites_live) |
            uint32_t(g_pgxp_active)) != 0;
}

void clamp_draw_distance(CPUState* cpu, uint32_t pc, uint32_t word) {
    const DrawDistanceSite* site = psx_draw_distance_clamp_find(pc, word);
    if (site && psx_game_address_in_text(pc) && int32_t(cpu->gpr[site->reg]) > site->maximum) {
        cpu->gpr[site->reg] = uint32_t(site->maximum);
    }
}

int execute_hooked(CPUState* cpu, uint32_t pc, uint32_t fetched, uint32_t epc, uint32_t* next) {
    if (g_psx_mod_instruction_hooks) {
        psx_mod_instruction(cpu, pc, fetched);
    }
    uint32_t word = g_psx_mod_immediate_live ? psx_mod_immediate_patch(pc, fetched) : fetched;
    if (g_psx_draw_distance_clamp_live) {
        clamp_draw_distance(cpu, pc, word);
    }
    return execute_operation<true>(cpu, pc, Instruction{word}, fetched, epc, next);
}

int run(CPUState* cpu, uint32_t pc, Instruction in, uint32_t epc, uint32_t* next) {
    executed_code_note_instruction(pc);
    *next = pc + 4;
    psx_icache_fetch(cpu, pc);
    uint32_t roles = ROLES.roles[in.operation()];
    if (!(roles & TIMED_LOAD)) {
        step_scoreboard(cpu, in, roles);
    }
    return hooks_live() ? execute_hooked(cpu, pc, in.word, epc, next)
                        : execute_operation<false>(cpu, pc, in, in.word, epc, next);
}

// Runs an instruction that stands in the delay of a load, or is a load that has one.
int run_with_load_delay(CPUState* cpu, uint32_t pc, Instruction in, uint32_t epc, uint32_t* next) {
    if (s_load_delay.active) {
        bool unaligned_load = (in.word & 0xEC000000u) == 0x88000000u;  // LWL and LWR merge
        if (s_load_delay.stepped || (unaligned_load && in.rt() == s_load_delay.reg)) {
            dirty_ram_ld_delay_flush(cpu);
        } else {
            s_load_delay.stepped = 1;
        }
    }
    const uint32_t waiting = s_load_delay.active ? s_load_delay.reg : 0;
    const uint32_t waiting_old = cpu->gpr[waiting];
    const uint32_t old = cpu->gpr[in.rt()];

    int moved = run(cpu, pc, in, epc, next);

    const uint32_t value = cpu->gpr[in.rt()];
    if (in.is_load() && is_kernel_or_rom(pc) && value != old) {
        if (s_load_delay.active && s_load_delay.reg != in.rt()) {
            dirty_ram_ld_delay_flush(cpu);
        }
        cpu->gpr[in.rt()] = old;
        s_load_delay = {in.rt(), value, 0, 1};
    } else if (cpu->gpr[waiting] != waiting_old && s_load_delay.active) {
        s_load_delay.active = 0;  // the register was written after the load: that value stays
    }
    return moved;
}

int execute(CPUState* cpu, uint32_t pc, uint32_t word, uint32_t epc, uint32_t* next) {
    const Instruction in{word};
    if (s_load_delay.active || (in.is_load() && is_kernel_or_rom(pc))) {
        return run_with_load_delay(cpu, pc, in, epc, next);
    }
    return run(cpu, pc, in, epc, next);
}

}  // namespace

int exec_one_fetched(CPUState* cpu, uint32_t pc, uint32_t word, uint32_t* next) {
    return execute(cpu, pc, word, pc, next);
}

uint32_t fetch_word_slow(uint32_t address) {
    uint32_t word = 0;
    psx_peek_word(address & ~3u, &word);
    return word;
}

void interpreter_enter_exception(CPUState* cpu, uint32_t code, uint32_t epc, int in_delay_slot) {
    uint32_t sr = cpu->cop0[COP0_SR];
    uint32_t cause = cpu->cop0[COP0_CAUSE] & ~(CAUSE_CODE_MASK | CAUSE_IN_DELAY_SLOT);
    cpu->cop0[COP0_CAUSE] = cause | code << 2 | (in_delay_slot ? CAUSE_IN_DELAY_SLOT : 0);
    cpu->cop0[COP0_EPC] = epc;
    cpu->cop0[COP0_SR] = psx_sr_push(sr);
    constexpr uint32_t VECTORS_IN_ROM = 0x00400000;
    cpu->pc = sr & VECTORS_IN_ROM ? 0xBFC00180u : 0x80000080u;
}

void dirty_ram_ld_delay_flush(CPUState* cpu) {
    if (s_load_delay.active) {
        cpu->gpr[s_load_delay.reg & 31] = s_load_delay.value;
        cpu->gpr[0] = 0;
        s_load_delay.active = s_load_delay.stepped = 0;
    }
}

void dirty_ram_ld_delay_discard(void) {
    s_load_delay = {};
}

void dirty_ram_ld_delay_save(DirtyRamLoadDelay* out) {
    if (out) {
        *out = s_load_delay;
    }
}

void dirty_ram_ld_delay_restore(const DirtyRamLoadDelay* in) {
    if (in) {
        s_load_delay = *in;
    }
}
