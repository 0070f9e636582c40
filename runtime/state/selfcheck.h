// Proves from time to time that the machine is deterministic: records some frames with their input,
// goes back and replays them, and compares every part of the machine frame by frame.
// PSX_RB_SELFCHECK turns it on. Emulation thread only.
#pragma once

#include <cstdint>

#include "guest/cpu_state.h"
#include "state/hooks.h"

// Both words as in savestate_configure.
void psx_selfcheck_init(CPUState* cpu, uint32_t bios_word, uint32_t game_entry);

bool psx_selfcheck_input_locked(void);  // the same frames: live input stays out
bool psx_selfcheck_replay_input(void);  // the check feeds the pads itself

// The end of every frontend step. No window starts while `hold_off` is set.
void psx_selfcheck_finish_frame(bool hold_off);

// The check takes its snapshot at the safe point, and goes back to it in the frontend's present.
void psx_selfcheck_flush_load(void);
