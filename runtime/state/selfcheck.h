// Proves from time to time that the machine is deterministic: records some frames with their input,
// goes back and replays them, and compares every part of the machine frame by frame.
// PSX_RB_SELFCHECK turns it on. Emulation thread only.
#pragma once

#include <cstdint>

#include "guest/cpu_state.h"
#include "support/c_linkage.h"

PSX_C_BEGIN

// Both words as in savestate_configure.
void psx_selfcheck_init(CPUState* cpu, uint32_t bios_word, uint32_t game_entry);

bool psx_selfcheck_enabled(void);
bool psx_selfcheck_resim_active(void);   // frames are recorded or replayed: no sound goes out
bool psx_selfcheck_input_locked(void);   // the same frames: live input stays out
bool psx_selfcheck_replay_input(void);   // the check feeds the pads itself

// The input that a port (0 to 7) got for this frame. `axes`: left X and Y, right X and Y.
void psx_selfcheck_note_pad(int port, uint16_t buttons, const uint8_t axes[4], uint8_t pad_type);

// True when the check presses buttons at random, and these are the ones (a 0 bit is pressed).
bool psx_selfcheck_mash_override(uint16_t* buttons);

// The end of every frontend step. No window starts while `hold_off` is set.
void psx_selfcheck_finish_frame(bool hold_off);

// The two places where the check takes its snapshot and goes back to it: the interrupt check, as
// savestate_poll, and the frontend's present.
void psx_selfcheck_poll(CPUState* cpu, uint32_t resume_pc);
void psx_selfcheck_flush_load(void);

PSX_C_END
