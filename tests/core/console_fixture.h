// A console without a BIOS: RAM and ROM are empty, the devices stand at cycle 0.
#pragma once

#include <gtest/gtest.h>

#include "core/cpu/interrupts.h"
#include "core/memory/memory_bus.h"
#include "core/time/cycles.h"
#include "core/time/root_counters.h"
#include "guest/cpu_lifecycle.h"

class ConsoleTest : public testing::Test {
  protected:
    ConsoleTest() {
        memory_init("/dev/zero");
        psx_cpu_power_on(&cpu);
        psx_cycles_reset_for_boot();
        interrupts_init();
        timers_init();
    }
    ~ConsoleTest() override {
        memory_set_sr_ptr(nullptr);
        psx_irq_set_cause_ptr(nullptr);
    }

    CPUState cpu;
};
