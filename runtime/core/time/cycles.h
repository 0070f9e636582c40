// Guest time: one count of CPU cycles at 33.8688 MHz. Guest code charges cycles to it; devices are
// brought up to the count only when it reaches the next deadline or when a port is touched. The
// inline functions are what every block of generated code and every interpreted instruction runs:
// a few instructions while nothing is due. Emulation thread only.
// Generated C code includes this file, so that there is one version of these functions.
#pragma once

#include <stdint.h>

#include "core/time/fast_path_gates.h"
#include "guest/cpu_state.h"
#include "support/c_linkage.h"

#define PSX_CYCLES_PER_SECOND 33868800u
#define PSX_NO_EVENT 0xFFFFFFFFu  // a device's distance to its next event when it has none

PSX_C_BEGIN

extern uint64_t psx_cycle_count;
extern uint64_t psx_next_service_cycle;  // devices are serviced at this count; 0: at once
extern uint64_t psx_serviced_cycle;      // the devices stand at this count
extern int32_t psx_in_device_service;

// Below this count a block of generated code has nothing to do but to count: no device is due, no
// interrupt can be taken, nobody watches. 0 as soon as that may have changed.
extern uint64_t psx_quiet_until;

// The same while guest time is scaled, when blocks have to ask before they charge.
extern uint64_t psx_scaled_quiet_until;

static inline void psx_end_quiet(void) {
    psx_quiet_until = 0;
    psx_scaled_quiet_until = 0;
}

// ---- Charging ----

// Adds cycles, divided by the guest cycle scale, and services the devices when they are due.
void psx_cpu_charge(uint32_t cycles);

// The same for blocks, instructions and loads, without a call while nothing is due.
static inline void psx_native_span_charge(uint32_t cycles) {
    const uint64_t now = psx_cycle_count + cycles;
    if (PSX_LIKELY(now < psx_next_service_cycle && g_psx_charge_gates.any == 0)) {
        psx_cycle_count = now;
    } else {
        psx_cpu_charge(cycles);
    }
}

// Whether until then at most samples of the cycle profile are due, which change nothing.
int psx_only_samples_until(uint64_t cycle);

// Takes back what was charged in advance but did not pass. The devices never go back, and a scaled
// charge is left as it is.
static inline void psx_take_back_cycles_of(uint64_t* count, uint32_t cycles) {
    const uint64_t now = *count - cycles;
    if (PSX_LIKELY(now >= psx_serviced_cycle && g_psx_charge_gates.any == 0)) {
        *count = now;
    }
}
static inline void psx_take_back_cycles(uint32_t cycles) {
    psx_take_back_cycles_of(&psx_cycle_count, cycles);
}

// Adds cycles as they are, without the guest cycle scale.
void psx_advance_cycles(uint32_t cycles);

static inline uint64_t psx_get_cycle_count(void) {
    return psx_cycle_count;
}

// ---- Device service ----

void psx_devices_service_to_now(void);
void psx_devices_recompute_deadline(void);

// The memory bus calls this before every port access.
void psx_devices_mmio_sync(uint32_t phys);

// Cycles until any interrupt that I_MASK lets through can be raised.
uint32_t cycles_to_next_event(void);

// The same for code that waits: without those that the DMA controller holds back, but with every
// VBlank.
uint32_t psx_idle_cycles_to_next_observable_event(void);

// ---- Lifecycle ----

void psx_cycles_reset_for_boot(void);

// Reads PSX_EVENT_STEP_CONSERVATIVE, which makes devices advance cycle by cycle.
void psx_event_step_conservative_env_init(void);

// After a state load: the devices stand at the restored count. `cpu` may be null.
void psx_cycles_resync_after_restore(CPUState* cpu);

// Runs a recorded stretch of guest code again at its old cycle. `begin` refuses (0) outside a
// shadow replay; `end` returns the cycle reached and puts the real count back.
int psx_cycle_replay_begin(uint64_t cycle);
uint64_t psx_cycle_replay_end(void);

// ---- Sampling for diagnostics ----

// Called with the present cycle and the number of periods that passed; a period of 0 is off.
extern uint32_t psx_cycle_sample_period;
extern void (*psx_cycle_sample_hook)(uint64_t now, uint32_t periods);

PSX_C_END
