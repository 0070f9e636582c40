// What stands between the guest code of a render pass and everything that could not be put back
// after it: devices with a life of their own, endless loops, other guest threads.
#include <cstdio>
#include <cstdlib>

#include "core/memory/memory_bus.h"
#include "core/time/frozen_time.h"
#include "enhance/pass_run.h"
#include "guest/dispatch_state.h"

uint64_t g_render_pass_dropped_writes[RENDER_PASS_DEVICES];

namespace {

constexpr uint64_t LONGEST_PASS = 8000000, SHORTEST_LIMIT = 1000;  // guest cycles
constexpr uint64_t MOST_TOLD = 4;

constexpr uint32_t DMA_GPU = 0x1F8010A0, DMA_CLEAR = 0x1F8010E0, DMA_CONTROL = 0x1F8010F0;

constexpr bool within(uint32_t address, uint32_t first, uint32_t bytes) {
    return address - first < bytes;
}

// GP1 changes what is shown, but for these two.
bool is_harmless_gp1(uint32_t value) {
    const uint32_t command = value >> 24;
    return command == 0x04 || command == 0x10;  // DMA direction, questions
}

// Everything around a pass's guest code, where it stands.
void tell(const char* what, const char* format, uint32_t value) {
    if (const CPUState* cpu = pass_run.cpu) {
        char detail[32] = "";
        std::snprintf(detail, sizeof detail, format, value);
        std::printf(
            "tessarune: render pass %s%spc=0x%08X function=0x%08X ra=0x%08X last_store=0x%08X\n",
            what, detail, cpu->pc, g_debug_current_func_addr, cpu->gpr[GPR_RA],
            g_debug_last_store_pc);
    }
}

void leave() {
    if (pass_run.can_leave) {
        pass_run.can_leave = false;
        longjmp(pass_run.exit, 1);
    }
}

}  // namespace

// ---- Devices ----

int render_pass_mmio_read_allowed(uint32_t address, int width) {
    if (!pass_run.active ||
        !(within(address, PORT_SERIAL, 0x20) || within(address, PORT_CDROM, 4) ||
          within(address, PORT_MDEC, 8) || within(address, PORT_SPU, 0x400))) {
        return 1;
    }
    RenderPassStats& stats = pass_run.stats;
    pass_run.device_read = true;
    stats.last_device_read = address;
    stats.last_device_read_width = uint32_t(width);
    if (++stats.device_reads <= MOST_TOLD) {
        tell("device ", "read=0x%08X ", address);
    }
    pass_run.failure.reason = "device_read";
    stats.last_failure = pass_run.failure;
    leave();
    return 0;
}

int render_pass_mmio_class(uint32_t address, uint32_t value, int width) {
    if (within(address, PORT_GP0, 8)) {
        const bool allowed =
            width == 4 && (address == PORT_GP0 || (address == PORT_GP1 && is_harmless_gp1(value)));
        return allowed ? STORE_MADE : STORE_GPU;
    }
    if (within(address, PORT_IRQ_STATUS, 8) || within(address, DMA_CONTROL, 8) ||
        within(address, DMA_GPU, 0x10) || within(address, DMA_CLEAR, 0x10)) {
        return STORE_MADE;
    }
    return within(address, PORT_DMA, 0x80)      ? STORE_DMA
           : within(address, PORT_SPU, 0x400)   ? STORE_SPU
           : within(address, PORT_CDROM, 4)     ? STORE_CD
           : within(address, PORT_TIMERS, 0x30) ? STORE_TIMER
                                                : STORE_OTHER;
}

int render_pass_store_to(const RenderPassMemory* memory, uint32_t address, uint32_t value,
                         int width) {
    const auto store = [&](uint8_t* base, uint32_t at, uint32_t size) {
        for (int i = 0; i < width; ++i) {
            base[(at + uint32_t(i)) & (size - 1)] = uint8_t(value >> (8 * i));
        }
        return STORE_MADE;
    };
    if (address >= PSX_KSEG2) {
        return STORE_OTHER;
    }
    if (memory->cache_isolated) {
        return STORE_MADE;
    }
    if (psx_is_ram(address)) {
        return store(memory->ram, address, memory->ram_size);
    }
    const uint32_t physical = psx_physical(address);
    if (within(physical, PSX_SCRATCHPAD_BASE, memory->scratchpad_size)) {
        return store(memory->scratchpad, physical, memory->scratchpad_size);
    }
    const int device = within(physical, PSX_PORTS_BASE, PSX_PORTS_BYTES)
                           ? render_pass_mmio_class(physical, value, width)
                           : int(STORE_OTHER);
    if (device == STORE_MADE) {
        memory->write_port(physical, value, width);
    }
    return device;
}

// ---- Time ----

uint64_t pass_watchdog_cycles() {
    static const uint64_t limit = [] {
        const char* text = std::getenv("PSX_RENDER_PASS_WATCHDOG");
        const long long asked = text ? std::atoll(text) : 0;
        if (asked < (long long)SHORTEST_LIMIT || asked >= (long long)LONGEST_PASS) {
            return LONGEST_PASS;
        }
        std::printf(
            "tessarune: render pass watchdog lowered to %llu guest cycles "
            "(PSX_RENDER_PASS_WATCHDOG)\n",
            (unsigned long long)asked);
        return uint64_t(asked);
    }();
    return limit;
}

void pass_watchdog_overrun() {
    pass_run.watchdog_fired = true;
    if (++pass_run.stats.watchdog <= MOST_TOLD) {
        tell("watchdog ", "", 0);
    }
    leave();
}

void render_pass_leave(const char* reason) {
    pass_run.left_for = reason;
    leave();
}
