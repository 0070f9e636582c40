// Guest time: one count of CPU cycles at 33.8688 MHz. Guest code charges cycles to it; devices are
// brought up to the count only when it reaches the next deadline or when a port is touched. The
// inline functions are what every block of generated code and every interpreted instruction runs:
// a few instructions while nothing is due. Emulation thread only.
// Generated C code includes this file, so that there is one version of these functions.
#pragma once

#include <stdint.h>

#include "core/fast_path_gates.h"
#include "guest/cpu_state.h"
#include "support/c_linkage.h"

#define PSX_CYCLES_PER_SECOND 33868800u
#define PSX_NO_EVENT 0xFFFFFFFFu  // a device's distance to its next event when it has none

PSX_C_BEGIN

extern uint64_t psx_cycle_count;         // committed cycles
extern uint64_t psx_next_service_cycle;  // devices are serviced at this count; 0: at once
extern int32_t psx_in_device_service;

// Small charges wait in a batch and are committed together: at its limit, at the end of a block,
// and before anybody decides something by the count.
extern uint32_t g_psx_cyc_batch;
extern uint32_t g_psx_cyc_batch_limit;  // 0 while the batch is empty
extern int32_t g_psx_cyc_bb_defer;      // generated functions running; while positive: no limit

// ---- Charging ----

// The batch and these cycles, divided by the guest cycle scale, are committed at once. Both names
// do the same; the second is the inline form for blocks of generated code.
void psx_cpu_charge(uint32_t cycles);

static inline void psx_native_span_charge(uint32_t cycles) {
    const uint64_t now = psx_cycle_count + cycles;
    if (PSX_LIKELY(g_psx_cyc_batch == 0 && g_psx_charge_gates.any == 0 &&
                   now < psx_next_service_cycle)) {
        psx_cycle_count = now;
    } else {
        psx_cpu_charge(cycles);
    }
}

// The batched charge of single instructions and loads, scaled as well.
void psx_cyc_charge_slow(uint32_t cycles);

static inline void psx_cyc_charge(uint32_t cycles) {
    const uint64_t sum = (uint64_t)g_psx_cyc_batch + cycles;
    if (PSX_LIKELY(sum < g_psx_cyc_batch_limit && g_psx_charge_gates.any == 0)) {
        g_psx_cyc_batch = (uint32_t)sum;
    } else {
        psx_cyc_charge_slow(cycles);
    }
}

void psx_cyc_batch_commit(void);

static inline void psx_cyc_batch_flush(void) {
    if (PSX_UNLIKELY(g_psx_cyc_batch != 0)) {
        psx_cyc_batch_commit();
    }
}

// Commits the batch and these cycles as they are, without the guest cycle scale.
void psx_advance_cycles(uint32_t cycles);

// The commit for replays, single-step service and frozen time.
void psx_advance_cycles_slow(uint32_t cycles);

// For readers that only observe: the count with what still waits in the batch.
static inline uint64_t psx_get_cycle_count(void) {
    return psx_cycle_count + g_psx_cyc_batch;
}

// ---- Device service ----

void psx_devices_service_to_now(void);
void psx_devices_recompute_deadline(void);

// The memory bus calls this before every port access.
void psx_devices_mmio_sync(uint32_t phys);

// Cycles until something could interrupt the CPU under the present I_MASK.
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
