// Runs one program for the console in the interpreter, without a window, a BIOS or generated code.
// The few kernel calls that small programs make are answered here; everything else (memory, ports,
// devices, guest time) is the real runtime. Interrupts and traps reach the guest's own handler.
//
// Programs come from add_guest_program (cmake/GuestPrograms.cmake) and stand on tests/guest/kit.

#include <chrono>
#include <cinttypes>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <string>
#include <string_view>
#include <vector>

#include "cdrom/cdrom_commands.h"
#include "core/code_coherence.h"
#include "core/cycles.h"
#include "core/guest_console.h"
#include "core/instruction_cache.h"
#include "core/interpreter.h"
#include "core/interrupts.h"
#include "core/memory_bus.h"
#include "core/precise_slices.h"
#include "core/root_counters.h"
#include "debug/hooks.h"
#include "gpu/dma.h"
#include "gpu/gpu_ports.h"
#include "guest/exe_parser.h"
#include "support/png.h"

namespace {

constexpr char USAGE[] =
    "usage: guest_runner [options] PROGRAM.exe\n"
    "       guest_runner [options] --bios ROM [PROGRAM.exe]\n"
    "\n"
    "Runs a PS-X EXE in the interpreter. What it prints appears on standard error as \"tty: "
    "...\",\n"
    "the status that it passes to exit() is ours.\n"
    "\n"
    "  --cycles N    stop after N guest cycles (33868800 a second) and succeed;\n"
    "                without it a program that still runs after 60 seconds fails\n"
    "  --vram FILE   when the run ends, write VRAM as a PNG of 1024 x 512 pixels\n"
    "  --disc FILE   the disc in the drive\n"
    "  --bios ROM    begin at the reset vector of a 512 KiB BIOS image; the kernel is its own.\n"
    "                PROGRAM.exe is then only placed in RAM\n"
    "  --time        print guest cycles, instructions and their rate\n"
    "\n"
    "Status: that of the program; 1 when it cannot go on; 2 for a wrong command line.\n";

struct Options {
    std::string program, vram, disc, bios;
    uint64_t cycles = 0;
    bool time = false;
};

constexpr uint64_t DEFAULT_CYCLE_LIMIT = 60ull * PSX_CYCLES_PER_SECOND;

CPUState s_cpu;

// --- The kernel ---

enum : uint32_t { TABLE_A = 0xA0, TABLE_B = 0xB0, TABLE_C = 0xC0 };

bool is_kernel_vector(uint32_t pc) {
    uint32_t physical = pc & 0x1FFFFFFF;
    return physical == TABLE_A || physical == TABLE_B || physical == TABLE_C;
}

void put_text(uint32_t address) {
    while (uint32_t character = psx_read_byte(address++)) {
        psx_guest_tty_putchar(int(character));
    }
}

// Answers a call to a kernel table. False ends the run with *status.
bool kernel_call(int* status) {
    uint32_t table = s_cpu.pc & 0xFF;
    uint32_t function = s_cpu.gpr[9] & 0xFF;
    uint32_t a0 = s_cpu.gpr[GPR_A0];
    switch (table << 8 | function) {
        case 0xA006:  // exit
            *status = int(a0 & 0xFF);
            return false;
        case 0xA03C:  // putchar
        case 0xB03D:
            psx_guest_tty_putchar(int(a0 & 0xFF));
            break;
        case 0xA03E:  // puts
        case 0xB03F:
            put_text(a0);
            break;
        default:
            fprintf(stderr,
                    "guest_runner: kernel function %02X:%02X, called from %08X, is not answered\n",
                    table, function, s_cpu.gpr[GPR_RA] - 8);
            *status = 1;
            return false;
    }
    s_cpu.pc = s_cpu.gpr[GPR_RA];
    return true;
}

// --- The console ---

void power_on(const Options& options) {
    memory_init(options.bios.empty() ? "/dev/zero" : options.bios.c_str());
    s_cpu = {};
    s_cpu.load_issue_reg = CPU_NO_LOAD;
    psx_icache_reset();
    s_cpu.read32 = psx_read_word;
    s_cpu.write32 = psx_write_word;
    s_cpu.read16 = psx_read_half;
    s_cpu.write16 = psx_write_half;
    s_cpu.read8 = psx_read_byte;
    s_cpu.write8 = psx_write_byte;
    s_cpu.pc = CPU_RESET_PC;
    s_cpu.cop0[COP0_SR] = CPU_RESET_SR;
    memory_set_sr_ptr(&s_cpu.cop0[COP0_SR]);
    psx_irq_set_cause_ptr(&s_cpu.cop0[COP0_CAUSE]);
    debug_server_set_cpu(&s_cpu);

    psx_cycles_reset_for_boot();
    interrupts_init();
    timers_init();
    dma_init();
    gpu_init();
    cdrom_init(options.disc.empty() ? nullptr : options.disc.c_str());

    g_precise_mode = 1;  // calls stay in the interpreter
}

bool load_program(const std::string& path, bool start) {
    std::string message;
    auto program = Tessarune::PS1ExeParser::parse_file(path, message);
    if (!message.empty()) {
        fprintf(stderr, "guest_runner: %s: %s\n", path.c_str(), message.c_str());
    }
    if (!program) {
        return false;
    }
    const Tessarune::PS1ExeHeader& header = program->header;
    uint32_t offset = header.load_address & 0x1FFFFFFF;
    if (offset + program->code.size() > g_psx_ram_size) {
        fprintf(stderr, "guest_runner: %s does not fit into RAM\n", path.c_str());
        return false;
    }
    memcpy(g_psx_ram + offset, program->code.data(), program->code.size());
    dirty_ram_mark_executable_range(offset, uint32_t(program->code.size()));
    if (start) {
        s_cpu.pc = header.entry_pc;
        s_cpu.gpr[GPR_GP] = header.initial_gp;
        s_cpu.gpr[GPR_SP] = s_cpu.gpr[GPR_FP] = header.stack_base + header.stack_offset;
        s_cpu.cop0[COP0_SR] = 0x00000401;  // as the kernel starts programs: interrupts on
    }
    return true;
}

void take_interrupt() {
    constexpr uint32_t INTERRUPT_BITS = 0x700;
    uint32_t sr = s_cpu.cop0[COP0_SR];
    if ((sr & 1) && (sr & s_cpu.cop0[COP0_CAUSE] & INTERRUPT_BITS)) {
        dirty_ram_ld_delay_flush(&s_cpu);
        interpreter_enter_exception(&s_cpu, EXCEPTION_INTERRUPT, s_cpu.pc, 0);
    }
}

// Runs until the program ends or the time is over.
int run(const Options& options) {
    const bool own_kernel = options.bios.empty();
    const uint64_t limit = options.cycles ? options.cycles : DEFAULT_CYCLE_LIMIT;
    int status = 0;
    while (psx_cycle_count < limit) {
        take_interrupt();
        if (is_kernel_vector(s_cpu.pc)) {
            if (own_kernel) {
                if (!kernel_call(&status)) {
                    return status;
                }
                continue;
            }
            uint32_t call = (s_cpu.pc & 0xFF) << 8 | (s_cpu.gpr[9] & 0xFF);
            if (call == 0xA03C || call == 0xB03D) {
                psx_guest_tty_putchar(int(s_cpu.gpr[GPR_A0] & 0xFF));
            }
        }
        uint32_t pc = s_cpu.pc;
        uint32_t next;
        g_dirty_ram_insns_run++;
        if (!exec_one_fetched(&s_cpu, pc, fetch_word(pc), &next)) {
            s_cpu.pc = next;
        }
        if (g_interpreter_abort.active) {
            fprintf(stderr, "guest_runner: refused instruction %08X at %08X (%s), ra %08X\n",
                    g_interpreter_abort.word, g_interpreter_abort.pc, g_interpreter_abort.reason,
                    s_cpu.gpr[GPR_RA]);
            return 1;
        }
    }
    if (!options.cycles) {
        fprintf(stderr, "guest_runner: still running at %08X after 60 guest seconds\n", s_cpu.pc);
        return 1;
    }
    return 0;
}

bool write_vram(const std::string& path) {
    std::vector<uint8_t> rgb;
    rgb.reserve(VRAM_WIDTH * VRAM_HEIGHT * 3);
    const uint16_t* vram = gpu_get_vram();
    for (int i = 0; i < VRAM_WIDTH * VRAM_HEIGHT; i++) {
        for (int shift : {0, 5, 10}) {
            uint32_t level = vram[i] >> shift & 31;
            rgb.push_back(uint8_t(level << 3 | level >> 2));
        }
    }
    std::string error;
    if (!write_png(path, rgb.data(), VRAM_WIDTH, VRAM_HEIGHT, 3, &error)) {
        fprintf(stderr, "guest_runner: %s\n", error.c_str());
        return false;
    }
    return true;
}

bool parse_options(int argc, char** argv, Options& options) {
    for (int i = 1; i < argc; i++) {
        std::string_view argument = argv[i];
        auto value = [&](std::string& into) {
            return i + 1 < argc ? (into = argv[++i], true) : false;
        };
        std::string number;
        if (argument == "--cycles") {
            char* end = nullptr;
            if (!value(number) || !(options.cycles = strtoull(number.c_str(), &end, 0)) || *end) {
                return false;
            }
        } else if (argument == "--vram" || argument == "--disc" || argument == "--bios") {
            if (!value(argument == "--vram"   ? options.vram
                       : argument == "--disc" ? options.disc
                                              : options.bios)) {
                return false;
            }
        } else if (argument == "--time") {
            options.time = true;
        } else if (argument.starts_with("-") || !options.program.empty()) {
            return false;
        } else {
            options.program = argument;
        }
    }
    return !options.program.empty() || !options.bios.empty();
}

}  // namespace

int main(int argc, char** argv) {
    Options options;
    if (!parse_options(argc, argv, options)) {
        fputs(USAGE, stderr);
        return 2;
    }
    power_on(options);
    if (!options.program.empty() && !load_program(options.program, options.bios.empty())) {
        return 1;
    }
    const auto begin = std::chrono::steady_clock::now();
    int status = run(options);
    double seconds =
        std::chrono::duration<double>(std::chrono::steady_clock::now() - begin).count();

    char last = '\n';
    psx_guest_tty_snapshot(&last, 1, nullptr);
    if (last != '\n') {
        psx_guest_tty_putchar('\n');
    }
    if (options.time) {
        fprintf(stderr,
                "guest_runner: %" PRIu64 " cycles, %" PRIu64 " instructions in %.3f s, %.1f MIPS\n",
                psx_get_cycle_count(), g_dirty_ram_insns_run, seconds,
                double(g_dirty_ram_insns_run) / 1e6 / seconds);
    }
    if (!options.vram.empty() && !write_vram(options.vram)) {
        return 1;
    }
    return status;
}
