// The guest cycle scale makes the guest's CPU up to 64 times faster while every device keeps its
// pace. A mod or the contents of guest RAM may limit it to moments of the game. Start-up configures
// it; the VBlank looks at RAM. Emulation thread only.
#pragma once

#include <stdint.h>

#include "core/time/cycles.h"
#include "core/time/fast_path_gates.h"
#include "support/c_linkage.h"

#define PSX_CYCLE_SCALE_MAX 64u
#define PSX_CYCLE_SCALE_GATES 8u

PSX_C_BEGIN

extern uint32_t g_psx_gcs_recip_q16;  // 0x10000 / effective scale
extern uint32_t g_psx_gcs_frac;       // what the last charge left over, in 1/65536 cycle

// `cycles` of guest work in device time; the remainder is carried to the next charge.
static inline uint32_t psx_guest_cycles_scaled(uint32_t cycles) {
    if (!g_psx_charge_gates.gate.scaled) {
        return cycles;
    }
    const uint64_t scaled = (uint64_t)g_psx_gcs_recip_q16 * cycles + g_psx_gcs_frac;
    g_psx_gcs_frac = (uint32_t)(scaled & 0xFFFFu);
    return (uint32_t)(scaled >> 16);
}

// Charges a block that has nothing to do but to count. 0: it has to ask, and is not charged yet.
static inline int psx_scaled_block_passes(uint32_t cycles) {
    const int passes = psx_cycle_count + cycles < psx_scaled_quiet_until;
    if (passes) {
        psx_cycle_count += psx_guest_cycles_scaled(cycles);
    }
    return passes;
}

void psx_guest_cycle_scale_set(uint32_t scale);  // clamped to 1..64
uint32_t psx_guest_cycle_scale_config(void);     // the scale that was set
uint32_t psx_guest_cycle_scale(void);            // the one in effect

// With mod gating the scale holds only while a mod keeps its gate open.
void psx_guest_cycle_scale_set_gated(int on);
void psx_guest_cycle_scale_gate_open(int open);
uint32_t psx_mod_guest_cycle_scale(void);
int psx_mod_set_guest_cycle_scale_gate(int open);

// With RAM gates the scale holds only while (word at address & mask) == value for each of them, as
// seen at the last VBlank. `size` is 1, 2 or 4; 0 when refused.
int psx_guest_cycle_scale_ram_gate_add(uint32_t address, uint32_t size, uint32_t mask,
                                       uint32_t value);
void psx_guest_cycle_scale_ram_gate_clear(void);
void psx_guest_cycle_scale_set_ram_reader(uint32_t (*reader)(uint32_t address, uint32_t size));
void psx_guest_cycle_scale_vblank(void);

// Section 19 of a save state: fraction, mod gate, RAM gate.
void psx_guest_cycle_scale_snapshot(uint32_t out[3]);
void psx_guest_cycle_scale_restore(const uint32_t in[3]);

PSX_C_END
