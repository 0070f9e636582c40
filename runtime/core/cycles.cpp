#include "core/cycles.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "cdrom/cdrom_commands.h"
#include "core/cycle_scale.h"
#include "core/frozen_time.h"
#include "core/idle_skip.h"
#include "core/interpreter.h"
#include "core/interrupts.h"
#include "core/memory_bus.h"
#include "core/modified_ram.h"
#include "core/root_counters.h"
#include "gpu/dma.h"
#include "input/serial_port.h"
#include "state/state_file.h"

// The count runs ahead of the devices. When it reaches the deadline, or when a port is touched, the
// service sets the count back to where the devices stand and walks it forward again, event by
// event, so that every device sees its interrupt at the exact cycle. Devices that charge cycles
// meanwhile only add to the count.

uint64_t psx_cycle_count;
uint64_t psx_next_service_cycle;
int32_t psx_in_device_service;
uint32_t g_psx_cyc_batch, g_psx_cyc_batch_limit;
int32_t g_psx_cyc_bb_defer;
PsxChargeGates g_psx_charge_gates;
uint32_t psx_cycle_sample_period;
void (*psx_cycle_sample_hook)(uint64_t now, uint32_t periods);

namespace {

constexpr uint32_t kMaxServiceDistance = 0x4000;
constexpr uint32_t kMaxBatch = 64;
constexpr uint32_t kEveryLine = 0xFFFFFFFF;  // events count whether or not their interrupt is on

struct Clock {
    uint64_t serviced_to;  // the devices have been advanced up to this cycle
    uint64_t next_sample;
    uint64_t count_before_replay;
    bool replaying;
} s;

void service_if_due() {
    if (!psx_in_device_service && psx_cycle_count >= psx_next_service_cycle) {
        psx_devices_service_to_now();
    }
}

void commit(uint32_t cycles) {
    if (g_ls_replay_active || g_event_step_conservative) {
        psx_advance_cycles_slow(cycles);
        return;
    }
    psx_cycle_count += cycles;
    service_if_due();
}

uint32_t take_batch() {
    const uint32_t batch = g_psx_cyc_batch;
    g_psx_cyc_batch = 0;
    g_psx_cyc_batch_limit = 0;
    return batch;
}

uint32_t cycles_to_next_device_event() {
    const uint32_t nearest =
        std::min({interrupts_cycles_to_vblank(), timers_cycles_to_irq(kEveryLine),
                  cdrom_cycles_to_irq(kEveryLine), dma_cycles_to_internal_event(),
                  sio_cycles_to_irq(kEveryLine), psx_spu_sample_event_cycles_to_next()});
    return std::max(nearest, 1u);
}

void advance_devices(uint32_t cycles) {
    psx_cycle_count += cycles;
    s.serviced_to = psx_cycle_count;
    sio_advance(cycles);
    cdrom_advance(cycles);
    dma_advance(cycles);
    timers_advance(cycles);
    interrupts_advance_cycles(cycles);
    psx_spu_sample_event_service();
}

void walk_devices_to(uint64_t target) {
    psx_cycle_count = s.serviced_to;
    for (;;) {
        interrupts_service_scheduled_events();
        if (psx_cycle_count >= target) {
            return;
        }
        const uint32_t distance = cycles_to_next_device_event();
        const uint64_t rest = target - psx_cycle_count;
        if (distance <= rest && distance > 1) {
            advance_devices(distance - 1);  // the event's own cycle is always a step of its own
            advance_devices(1);
        } else {
            advance_devices(uint32_t(std::min<uint64_t>(distance, rest)));
        }
    }
}

void call_sample_hook(uint64_t now) {
    const uint32_t period = psx_cycle_sample_period;
    if (period == 0 || !psx_cycle_sample_hook) {
        return;
    }
    if (s.next_sample - 1 >= now + period) {  // none planned yet, or out of reach after a restore
        s.next_sample = now + period;
    } else if (now >= s.next_sample) {
        const uint64_t periods = (now - s.next_sample) / period + 1;
        s.next_sample += periods * period;
        psx_cycle_sample_hook(now, uint32_t(std::min<uint64_t>(periods, UINT32_MAX)));
    }
}

}  // namespace

void psx_advance_cycles(uint32_t cycles) {
    uint32_t total = cycles;
    if (const uint32_t batch = take_batch()) {
        if (__builtin_add_overflow(batch, cycles, &total)) {
            psx_cycle_count += batch;
            service_if_due();
            total = cycles;
        }
    }
    if (total) {
        commit(total);
    }
}

void psx_cpu_charge(uint32_t cycles) {
    psx_advance_cycles(psx_guest_cycles_scaled(cycles));
}

void psx_cyc_charge_slow(uint32_t cycles) {
    const bool scaled = g_psx_charge_gates.gate.scaled;
    if (scaled) {
        if (!g_psx_gcs_batch) {
            psx_cpu_charge(cycles);
            return;
        }
        cycles = psx_guest_cycles_scaled(cycles);
    }
    if (cycles == 0) {
        return;
    }
    if (g_ls_replay_active || g_event_step_conservative) {
        psx_advance_cycles(cycles);
        return;
    }
    if (psx_in_device_service) {
        psx_cycle_count += cycles;
        return;
    }
    const uint64_t sum = uint64_t(g_psx_cyc_batch) + cycles;
    if (g_psx_cyc_bb_defer > 0 && !scaled) {
        g_psx_cyc_batch_limit = UINT32_MAX;
    } else if (g_psx_cyc_batch == 0) {
        g_psx_cyc_batch_limit =
            psx_cycle_count < psx_next_service_cycle
                ? uint32_t(std::min<uint64_t>(kMaxBatch, psx_next_service_cycle - psx_cycle_count))
                : 1;
    }
    if (sum < g_psx_cyc_batch_limit) {
        g_psx_cyc_batch = uint32_t(sum);
    } else {
        psx_advance_cycles(cycles);
    }
}

void psx_cyc_batch_commit() {
    commit(take_batch());
}

void psx_advance_cycles_slow(uint32_t cycles) {
    if (g_ls_replay_active) {
        psx_cycle_count += s.replaying ? cycles : 0;
        return;
    }
    if (cycles == 0) {
        return;
    }
    if (g_psx_guest_time_frozen || !g_event_step_conservative) {
        psx_cycle_count += cycles;
        service_if_due();
        return;
    }
    interrupts_service_scheduled_events();
    for (uint32_t rest = cycles; rest > 0;) {
        uint32_t step = 1;
        if (!g_event_step_conservative) {  // switched off on the way
            step = std::clamp(interrupts_cycles_to_vblank(), 1u, rest);
        }
        advance_devices(step);
        interrupts_service_scheduled_events();
        rest -= step;
    }
    psx_next_service_cycle = 0;
}

void psx_devices_service_to_now() {
    if (g_psx_guest_time_frozen) {
        psx_frozen_time_at_deadline();
        return;
    }
    if (psx_in_device_service) {
        return;
    }
    psx_in_device_service = 1;
    const uint64_t target = psx_cycle_count;
    if (s.serviced_to < target) {
        walk_devices_to(target);
    }
    call_sample_hook(target);
    psx_devices_recompute_deadline();
    psx_in_device_service = 0;
}

void psx_devices_recompute_deadline() {
    uint64_t distance = std::min(cycles_to_next_device_event(), kMaxServiceDistance);
    if (psx_cycle_sample_period && psx_cycle_count < s.next_sample) {
        distance = std::min(distance, s.next_sample - psx_cycle_count);
    }
    psx_next_service_cycle = psx_cycle_count + distance;
}

void psx_devices_mmio_sync(uint32_t) {
    psx_cyc_batch_flush();
    if (g_psx_guest_time_frozen || s.serviced_to != psx_cycle_count) {
        psx_devices_service_to_now();
    }
}

uint32_t psx_idle_cycles_to_next_observable_event() {
    uint32_t nearest = std::min({interrupts_cycles_to_vblank(), timers_cycles_to_irq(i_mask),
                                 cdrom_cycles_to_irq(i_mask), dma_cycles_to_deliverable_irq(i_mask),
                                 sio_cycles_to_irq(i_mask)});
    if (i_mask & (1u << IRQ_SPU)) {
        nearest = std::min(nearest, psx_spu_sample_event_cycles_to_next());
    }
    return std::max(nearest, 1u);
}

void psx_cycles_reset_for_boot() {
    take_batch();
    g_psx_cyc_bb_defer = 0;
    psx_cycle_count = 0;
    psx_next_service_cycle = 0;
    psx_in_device_service = 0;
    s = {};
}

void psx_event_step_conservative_env_init() {
    const char* value = getenv("PSX_EVENT_STEP_CONSERVATIVE");
    g_event_step_conservative = value && value[0] == '1';
}

void psx_cycles_resync_after_restore(CPUState* cpu) {
    take_batch();
    g_psx_cyc_bb_defer = 0;
    s.serviced_to = psx_cycle_count;
    psx_next_service_cycle = 0;
    psx_in_device_service = 0;
    psx_idle_skip_reset();
    if (cpu && !g_boot_state_cpu_timing_restored) {
        cpu->muldiv_busy_until = psx_cycle_count;
        cpu->gte_busy_until = psx_cycle_count;
        memset(cpu->load_delay, 0, sizeof cpu->load_delay);
        cpu->load_pending_reg = 0;
        cpu->load_last_reg = CPU_NO_LOAD;
        cpu->load_issue_reg = CPU_NO_LOAD;
        cpu->load_latency = 0;
    }
    g_boot_state_cpu_timing_restored = 0;
    dirty_ram_ld_delay_discard();
    dirty_ram_irq_ambient_resync_after_restore();
}

int psx_cycle_replay_begin(uint64_t cycle) {
    if (!g_ls_replay_active || s.replaying) {
        return 0;
    }
    s.count_before_replay = psx_cycle_count;
    psx_cycle_count = cycle;
    s.replaying = true;
    return 1;
}

uint64_t psx_cycle_replay_end() {
    const uint64_t reached = psx_cycle_count;
    if (s.replaying) {
        psx_cycle_count = s.count_before_replay;
        s.replaying = false;
    }
    return reached;
}
