// What the guest prints through its BIOS: kept in a ring of 65536 characters and printed to
// standard error line by line. Written on the emulation thread; a snapshot may be taken on any.
#pragma once

#include <stdint.h>
#include <stdio.h>

#include "support/c_linkage.h"

PSX_C_BEGIN

void psx_guest_tty_putchar(int character);
void psx_guest_tty_reset(void);
void psx_guest_tty_print_to(FILE* file);  // instead of standard error

// Copies the newest characters, oldest first, and returns how many. `total` (may be null) receives
// the number of characters ever printed.
uint32_t psx_guest_tty_snapshot(char* buffer, uint32_t size, uint64_t* total);

PSX_C_END
