// What the console and its devices tell the states of the machine, and ask them. Hooks keep the
// order of the rooms: whoever stands lower includes this and nothing else from here. Emulation
// thread only.
#pragma once

#include <stdbool.h>
#include <stdint.h>

#include "guest/cpu_state.h"

// ---- The safe point, between guest blocks ----
// `resume_pc` is where the guest goes on; 0 when unknown.

extern int g_psx_savestate_pending;  // a request waits: poll at every check

// After a load they do not return.
void savestate_poll(CPUState* cpu, uint32_t resume_pc);
void psx_rewind_poll(CPUState* cpu, uint32_t resume_pc);
void psx_selfcheck_poll(CPUState* cpu, uint32_t resume_pc);

// 1 after a load that restored the busy times and pending loads of the CPU. Resynchronising guest
// time reads and clears it.
extern int g_boot_state_cpu_timing_restored;

// The game's own code has just started: writes the state file that was asked for, if any.
void boot_state_trigger_capture(const CPUState* cpu);

// Keeps the states of each disc apart; 0 or less for a game on one disc.
void savestate_set_disc_scope(int disc_number);

// ---- Input and sound while frames are played again ----

bool psx_rewind_enabled(void);
bool psx_rewind_title_blocked(void);
bool psx_rewind_is_open(void);

bool psx_selfcheck_enabled(void);
bool psx_selfcheck_resim_active(void);  // frames are recorded or replayed: no sound goes out

// The input that a port (0 to 7) got for this frame. `axes`: left X and Y, right X and Y.
void psx_selfcheck_note_pad(int port, uint16_t buttons, const uint8_t axes[4], uint8_t pad_type);

// True when the check presses buttons at random, and these are the ones (a 0 bit is pressed).
bool psx_selfcheck_mash_override(uint16_t* buttons);

// ---- Comparing two moments ----

// Of everything that a state would hold now, but VRAM and what plugins keep.
uint64_t state_hash(const CPUState& cpu);
