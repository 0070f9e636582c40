// The host's time for the rest of the program. Any thread.
#pragma once

#include <stdint.h>

// Of a clock that never jumps.
uint64_t psx_host_mono_us(void);
uint64_t psx_host_mono_ms(void);

// Sleep on through interruptions by signals; 0 returns at once.
void psx_host_sleep_micros(uint64_t microseconds);
void psx_host_sleep_ms(uint32_t milliseconds);  // 1000 seconds at most
