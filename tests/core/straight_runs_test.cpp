#include "core/cpu/straight_runs.h"

#include <cstring>
#include <random>
#include <vector>

#include "console_fixture.h"
#include "core/code/ram_dispatch.h"
#include "core/time/fast_path_gates.h"
#include "mips_words.h"

namespace {

constexpr uint32_t CODE = 0x80100000, CALLEE = 0x80110000, DATA = 0x80120000, RETURN = 0x80000000;
constexpr uint32_t FIRST = 8, LAST = 15, IN_RAM = 16, NEAR = 17, EITHER = 18, TURNS = 19, RA = 31;

// Loops of whatever takes time in its own way: loads from both sides and into registers that are
// wanted at once, results of the multiplier and the GTE that must be awaited, stores, branches with
// work in their delay slots, calls.
class Writer {
  public:
    explicit Writer(uint32_t seed) : random_(seed) {}

    std::vector<uint32_t> write() {
        std::vector<uint32_t> code = {addiu(TURNS, 0, 40)};
        for (int i = 0, count = 20 + pick(60); i < count; i++) {
            const int what = pick(14);
            if (what == 0) {  // over the next one or two, or not
                code.push_back(bne(reg(), reg(), 2 + pick(2)));
                code.push_back(plain());
                code.insert(code.end(), {plain(), plain()});
            } else if (what == 1) {
                code.push_back(0x04110001 | reg()
                                                << 21);  // bgezal, to where it goes on in any case
                code.push_back(plain());
            } else if (what <= 3) {
                code.push_back(pick(2) ? jump(3, CALLEE) : special(9, 22, 0, RA));  // jal, jalr
                code.push_back(plain());
            } else {
                code.push_back(plain());
            }
        }
        code.push_back(addiu(TURNS, TURNS, 0xFFFF));
        code.push_back(bne(TURNS, 0, uint32_t(-int(code.size()))));
        code.push_back(
            special(38, EITHER, 20, EITHER));  // xor: from RAM to the scratchpad and back
        code.push_back(addu(RA, 21, 0));
        code.push_back(jr(RA));
        code.push_back(NOP);
        return code;
    }

    // What is called from everywhere, with another load under way each time.
    std::vector<uint32_t> write_callee() {
        std::vector<uint32_t> code;
        for (int i = 0; i < 6; i++) {
            code.push_back(i == 3 ? beq(reg(), reg(), 1) : plain());
        }
        code.push_back(jr(RA));
        code.push_back(plain());
        return code;
    }

  private:
    uint32_t pick(uint32_t count) { return random_() % count; }
    uint32_t reg() { return FIRST + pick(LAST - FIRST + 1); }
    uint32_t base() { return IN_RAM + pick(3); }

    uint32_t plain() {
        static constexpr uint32_t LOADS[] = {32, 33, 35, 36, 37}, STORES[] = {40, 41, 43};
        static constexpr uint32_t PARTS[] = {34, 38, 42, 46};  // lwl, lwr, swl, swr
        static constexpr uint32_t REGISTERS[] = {0, 2, 3, 4, 6, 7, 33, 35, 36, 37, 38, 39, 42, 43};
        static constexpr uint32_t COMMANDS[] = {0x1400006, 0x0180001, 0x0A00428, 0x158002D};
        switch (pick(11)) {
            case 0:
            case 1:
                return immediate(LOADS[pick(5)], base(), reg(), 4 * pick(64));
            case 2:
                return immediate(STORES[pick(3)], base(), reg(), 4 * pick(64));
            case 3:
                return special(24 + pick(4), reg(), reg(), 0);  // mult to divu
            case 4:
                return pick(4) ? special(pick(2) ? 16 : 18, 0, 0, reg())   // mfhi, mflo
                               : special(pick(2) ? 17 : 19, reg(), 0, 0);  // mthi, mtlo
            case 5:
                return immediate(9 + pick(7), reg(), reg(), random_());
            case 6:  // moves to and from the GTE, and its commands
                return pick(3) ? 0x48000000 | pick(2) << 23 | reg() << 16 | pick(24) << 11
                               : 0x4A000000 | COMMANDS[pick(4)];
            case 7:
                return immediate(pick(2) ? 50 : 58, base(), pick(24), 4 * pick(64));  // lwc2, swc2
            case 8:
                return immediate(PARTS[pick(4)], base(), reg(), pick(256));
            default:
                return special(REGISTERS[pick(14)], reg(), reg(), reg(), pick(32));
        }
    }

    std::mt19937 random_;
};

class StraightRuns : public ConsoleTest {
  protected:
    // What the guest and its clock look like when it is back. `watched`: somebody sees each access,
    // so that every instruction is run for itself.
    std::vector<uint8_t> outcome(const std::vector<uint32_t>& code,
                                 const std::vector<uint32_t>& callee, bool watched) {
        power_console_on(cpu);
        for (uint32_t i = 0; i < code.size(); i++) {
            psx_write_word(CODE + 4 * i, code[i]);
        }
        for (uint32_t i = 0; i < callee.size(); i++) {
            psx_write_word(CALLEE + 4 * i, callee[i]);
        }
        for (uint32_t i = 0; i < 80; i++) {
            psx_write_word(DATA + 4 * i, i * 0x9E3779B9);
        }
        for (uint32_t i = FIRST; i <= LAST; i++) {
            cpu.gpr[i] = i * 0x01234567;
        }
        cpu.gpr[IN_RAM] = cpu.gpr[EITHER] = DATA;
        cpu.gpr[NEAR] = PSX_SCRATCHPAD_BASE;
        cpu.gpr[20] = DATA ^ PSX_SCRATCHPAD_BASE;
        cpu.gpr[21] = RETURN;
        cpu.gpr[22] = CALLEE;
        g_psx_store_gates.gate.card_trace = watched;
        for (uint32_t pc = CODE; pc != RETURN; pc = cpu.pc) {
            if (!dirty_ram_dispatch(&cpu, pc, RETURN)) {
                ADD_FAILURE() << "stuck at " << std::hex << pc;
                break;
            }
        }
        g_psx_store_gates.gate.card_trace = 0;
        std::vector<uint8_t> bytes(sizeof cpu + sizeof psx_cycle_count + 1024 + 320);
        memcpy(bytes.data(), &cpu, sizeof cpu);
        memcpy(&bytes[sizeof cpu], &psx_cycle_count, sizeof psx_cycle_count);
        memcpy(&bytes[sizeof cpu + 8], g_psx_scratchpad, 1024);
        memcpy(&bytes[sizeof cpu + 8 + 1024], g_psx_ram + (DATA & 0x1FFFFF), 320);
        return bytes;
    }
};

TEST_F(StraightRuns, DoWhatSingleInstructionsDoInTheSameTime) {
    for (uint32_t seed = 0; seed < 300; seed++) {
        Writer writer(seed);
        const std::vector<uint32_t> code = writer.write(), callee = writer.write_callee();
        EXPECT_EQ(outcome(code, callee, false), outcome(code, callee, true)) << "seed " << seed;
    }
}

}  // namespace
