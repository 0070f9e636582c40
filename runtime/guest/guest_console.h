// What the guest prints through its BIOS: kept in a ring of 65536 characters and printed line
// by line (support/details.h). Written on the emulation thread; a snapshot may be taken on any.
#pragma once

#include <stdint.h>

#include "support/c_linkage.h"

PSX_C_BEGIN

void psx_guest_tty_putchar(int character);
void psx_guest_tty_reset(void);

// Copies the newest characters, oldest first, and returns how many. `total` (may be null) receives
// the number of characters ever printed.
uint32_t psx_guest_tty_snapshot(char* buffer, uint32_t size, uint64_t* total);

PSX_C_END
