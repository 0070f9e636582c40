// The game takes its interrupts itself: the kernel hands each exception on when its own handlers
// are done.
#pragma once

void start_interrupts(void);
