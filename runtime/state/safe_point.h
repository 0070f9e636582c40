// Where the machine can be cut: the guest address at which a saved state goes on, and the change
// from the running machine to a saved one. Save slots, rewind and the determinism check call this
// from their polls in the interrupt check. Emulation thread only.
#pragma once

#include <cstdint>
#include <span>

#include "guest/cpu_state.h"
#include "state/state_file.h"

// Whether guest code can be entered at this address.
bool is_resume_pc(uint32_t pc);

// Where the guest goes on after the interrupt check that passed `hint`; 0 when no state can be
// taken there.
uint32_t find_safe_pc(const CPUState& cpu, uint32_t hint);

// Whether the machine can be replaced in this check.
bool is_safe_to_load(const CPUState& cpu, uint32_t hint);

// Replaces the machine, or leaves it as it was and returns false. Pads stay plugged in, and the
// drive keeps the speed that the player has chosen.
bool switch_to_state(std::span<const uint8_t> state, StateIdentity identity, CPUState& cpu);

// After a switch: clocks, drive and frontend begin afresh at the new moment. The caller then lets
// go of everything that it holds and leaves by psx_scheduler_resume_at(cpu.pc).
void settle_after_switch(CPUState& cpu);

// How often that happened.
uint32_t state_switches();
