// The console as after power-on, without a BIOS and a guest, for states.
#pragma once

#include "cdrom/cdrom_ports.h"
#include "core/cpu/interrupts.h"
#include "core/memory/memory_bus.h"
#include "core/time/cycles.h"
#include "core/time/root_counters.h"
#include "gpu/dma.h"
#include "gpu/gpu_ports.h"
#include "gpu/mdec.h"
#include "guest/cpu_lifecycle.h"
#include "input/serial_port.h"
#include "spu/spu_registers.h"
#include "state/state_file.h"

inline constexpr StateIdentity GAME = {0x11111111, 0x80010000};

struct Console {
    CPUState cpu = {};

    static Console& get() {
        static Console console;
        return console;
    }

  private:
    Console() {
        memory_init("/dev/zero");
        psx_cpu_power_on(&cpu);
        psx_cycles_reset_for_boot();
        interrupts_init();
        timers_init();
        dma_init();
        gpu_init();
        mdec_init();
        spu_init();
        sio_init();
        cdrom_init(nullptr);
        cpu.pc = GAME.game_entry;
    }
};
