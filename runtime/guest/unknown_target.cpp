// Targets that no table knows. Most are small jumps that a program builds in RAM, such as stubs and
// vectors; they are followed here. Whatever else arrives is a hole in the translation or a guest
// gone astray, and is reported.
#include <stdarg.h>
#include <stdio.h>
#include <string.h>

#include <algorithm>
#include <string>

#include "core/code/function_trace.h"
#include "core/cpu/exceptions.h"
#include "core/cpu/traps.h"
#include "core/memory/memory_bus.h"
#include "debug/hooks.h"
#include "guest/dispatch_state.h"
#include "support/environment.h"

namespace {

constexpr size_t REPORT_SIZE = 16384;

__attribute__((format(printf, 2, 3))) void append(std::string& text, const char* format, ...) {
    char line[512];
    va_list arguments;
    va_start(arguments, format);
    vsnprintf(line, sizeof line, format, arguments);
    va_end(arguments);
    text += line;
}

// Where RAM holds the value: whoever stored it there may be the one who jumped astray.
void append_ram_scan(std::string& text, uint32_t value) {
    append(text, "\n  RAM scan for 0x%08X:\n", value);
    int found = 0;
    for (uint32_t offset = 0; offset + 4 <= g_psx_ram_size; offset += 4) {
        uint32_t word;
        memcpy(&word, g_psx_ram + offset, sizeof word);
        if (word != value) {
            continue;
        }
        append(text, "    RAM[0x%08X] = 0x%08X\n", 0x80000000u + offset, value);
        if (++found == 16 || text.size() > REPORT_SIZE - 65) {
            break;
        }
    }
    if (found == 0) {
        text += "    (not found in live PSX RAM)\n";
    }
}

std::string misaligned_report(const CPUState* cpu, uint32_t pc, uint32_t phys) {
    const uint32_t* r = cpu->gpr;
    std::string text;
    append(text,
           "DISPATCH FATAL: misaligned target 0x%08X\n"
           "  aligned form: 0x%08X\n  physical:     0x%08X\n  cpu->pc:      0x%08X\n"
           "  $ra:          0x%08X\n  $t9:          0x%08X\n  $v0:          0x%08X\n",
           pc, pc & ~3u, phys, cpu->pc, r[GPR_RA], r[GPR_T9], r[GPR_V0]);
    append(text,
           "  $a0:          0x%08X\n  $a1:          0x%08X\n  $a2:          0x%08X\n"
           "  $a3:          0x%08X\n  COP0_EPC:     0x%08X\n  COP0_SR:      0x%08X\n"
           "  COP0_Cause:   0x%08X\n",
           r[GPR_A0], r[GPR_A0 + 1], r[GPR_A0 + 2], r[GPR_A0 + 3], cpu->cop0[COP0_EPC],
           cpu->cop0[COP0_SR], cpu->cop0[COP0_CAUSE]);

    const uint64_t total = g_disp_tail_seq;
    const int count = static_cast<int>(std::min<uint64_t>(total, 32));
    append(text, "\n  dispatch_tail (last %d of %llu):\n", count,
           static_cast<unsigned long long>(total));
    for (int i = 0; i < count; i++) {
        append(text, "    [%3d] 0x%08X\n", i,
               g_disp_tail[(total - count + i) % DISPATCH_TAIL_SIZE].pc);
    }
    append_ram_scan(text, pc);
    append_ram_scan(text, pc & ~3u);
    text.resize(std::min(text.size(), REPORT_SIZE - 1));
    return text;
}

uint32_t sign_extended(uint32_t word) {
    return static_cast<uint32_t>(static_cast<int32_t>(static_cast<int16_t>(word)));
}

constexpr uint32_t primary(uint32_t word) {
    return word >> 26;
}
constexpr uint32_t rs(uint32_t word) {
    return word >> 21 & 31;
}
constexpr uint32_t rt(uint32_t word) {
    return word >> 16 & 31;
}
constexpr uint32_t rd(uint32_t word) {
    return word >> 11 & 31;
}

enum { OP_J = 2, OP_ADDIU = 9, OP_ORI = 13, OP_LUI = 15, OP_LW = 35 };

bool jumps_through(uint32_t word, uint32_t reg) {
    return (word & 0xFC1FFFFFu) == 8 && rs(word) == reg;
}

// lui and ori or addiu build an address; the guest jumps there, or to a case of the table there.
bool follow_address_pair(CPUState* cpu, uint32_t pc, const uint32_t words[3]) {
    const uint32_t reg = rt(words[0]);
    const bool is_or = primary(words[1]) == OP_ORI;
    if (primary(words[0]) != OP_LUI || (!is_or && primary(words[1]) != OP_ADDIU) ||
        rs(words[1]) != reg || rt(words[1]) != reg) {
        return false;
    }
    const uint32_t address =
        (words[0] << 16) + (is_or ? words[1] & 0xFFFFu : sign_extended(words[1]));
    if (jumps_through(words[2], reg)) {
        cpu->pc = address;
        return true;
    }
    const uint32_t scaled = rd(words[2]);
    if ((words[2] & 0xFFE007FFu) != 0x80) {  // sll scaled, index, 2
        return false;
    }
    const uint32_t add = cpu->read32(pc + 12);
    const uint32_t load = cpu->read32(pc + 16);
    uint32_t jump = cpu->read32(pc + 20);
    if (jump == 0) {
        jump = cpu->read32(pc + 24);
    }
    const bool adds = primary(add) == 0 && (add & 0x7FEu) == 0x20 && rs(add) == reg &&
                      rt(add) == scaled && rd(add) == reg;
    const bool loads = primary(load) == OP_LW && rs(load) == reg && rt(load) == reg;
    if (!adds || !loads || !jumps_through(jump, reg)) {
        return false;
    }
    cpu->pc = cpu->read32(address + 4 * cpu->gpr[rt(words[2])] + sign_extended(load));
    return true;
}

// Small pieces of code that only jump on. Sets cpu->pc when the target is one.
bool follow_jump_stub(CPUState* cpu, uint32_t pc) {
    const uint32_t words[3] = {cpu->read32(pc), cpu->read32(pc + 4), cpu->read32(pc + 8)};
    if (primary(words[0]) == OP_J) {
        cpu->pc = (pc & 0xF0000000u) | (words[0] & 0x03FFFFFFu) << 2;
        return true;
    }
    if ((words[0] & 0xFC00003Fu) == 8) {
        cpu->pc = cpu->gpr[rs(words[0])];
        return true;
    }
    if (follow_address_pair(cpu, pc, words)) {
        return true;
    }
    // addiu from zero, then the jump, and maybe another constant in its delay slot.
    if (words[0] >> 21 == 0x120 && jumps_through(words[1], rt(words[0]))) {
        cpu->pc = sign_extended(words[0]);
        if (words[2] >> 21 == 0x120 && rt(words[2]) != 0) {
            cpu->gpr[rt(words[2])] = sign_extended(words[2]);
        }
        return true;
    }
    return false;
}

EnvSwitch s_ends_program("PSX_FAIL_FAST_UNKNOWN_DISPATCH", EnvRule::ON_UNLESS_0);

}  // namespace

void psx_unknown_dispatch(CPUState* cpu, uint32_t pc, uint32_t phys) {
    constexpr uint32_t SILENT_END = 0xE10;  // the guest ends threads by going there
    if (pc == 0) {
        g_pc0_reason = PC0_REASON_UNKNOWN_TARGET;
        cpu->pc = 0;
        return;
    }
    if (phys == SILENT_END) {
        cpu->pc = 0;
        return;
    }
    if (pc & 3) {
        // Static, because the program ends while it is in use.
        static std::string report;
        report = misaligned_report(cpu, pc, phys);
        fputs(report.c_str(), stderr);
        trap_crash(report.c_str());
    }
    if (follow_jump_stub(cpu, pc)) {
        // A stub takes its time like any code. One that jumps to itself would stop time otherwise.
        constexpr uint32_t STUB_CYCLES = 2;
        psx_cpu_charge(STUB_CYCLES);
        psx_check_interrupts_at(cpu, cpu->pc);
        return;
    }

    const uint32_t ra = cpu->gpr[GPR_RA];
    const uint32_t a0 = cpu->gpr[GPR_A0];
    const uint32_t a1 = cpu->gpr[GPR_A0 + 1];
    psx_unknown_dispatch_record(pc, phys, ra, a0, a1);
    if (s_ends_program.on()) {
        psx_crash_trace_dump("fail_fast_unknown_dispatch");
        static char message[512];
        snprintf(message, sizeof message,
                 "FAIL-FAST unknown dispatch: addr=0x%08X phys=0x%08X ra=0x%08X a0=0x%08X "
                 "a1=0x%08X — see psx_last_run_report.json\n"
                 "(recompiler discovery gap: if addr is BIOS ROM, seed it — recompiler/seeds/ — "
                 "and regen; PSX_FAIL_FAST_UNKNOWN_DISPATCH=0 to survive-and-log instead)\n",
                 pc, phys, ra, a0, a1);
        trap_crash(message);
    }
    g_pc0_reason = PC0_REASON_UNKNOWN_TARGET;
    cpu->pc = 0;
}
