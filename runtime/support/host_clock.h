// The host's time for the rest of the program. Any thread.
#pragma once

#include <stdint.h>

#include "support/c_linkage.h"

PSX_C_BEGIN

uint64_t psx_host_mono_ms(void);  // milliseconds of a clock that never jumps

// Sleep on through interruptions by signals; 0 returns at once.
void psx_host_sleep_micros(uint64_t microseconds);
void psx_host_sleep_ms(uint32_t milliseconds);  // 1000 seconds at most

PSX_C_END
