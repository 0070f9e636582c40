// Which ordering tables a game is filling: code of mods that follows a certain engine notes their
// addresses where the game hands them over, and asks here when it adds packets of its own.
// Emulation thread only.
#pragma once

#include <stdint.h>

// Addresses that cannot be such a table are ignored. The tags are four letters, in the order in
// which they stand in memory.
void psx_qv_note_wood_batch_ot(uint32_t address);
void psx_qv_note_wood_batch_ot_tagged(uint32_t address, uint32_t tag);
uint32_t psx_qv_wood_batch_ot(void);  // the tagged one that matters most, else the last; 0: none

void psx_qv_note_sibling_ot_hint(uint32_t address);
uint32_t psx_qv_sibling_ot_hint(void);
