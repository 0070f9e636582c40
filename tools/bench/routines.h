// Four routines that are built for the host and for the guest, so that compiled guest code can be
// compared with native code and with the interpreter: in results and in speed.
#pragma once

#include <stdint.h>

// Each works on its own fixed input and returns a value that depends on all of it. `rounds` repeats
// the work.
uint32_t bench_sort(uint32_t rounds);
uint32_t bench_crc(uint32_t rounds);
uint32_t bench_matrix(uint32_t rounds);
uint32_t bench_search(uint32_t rounds);

// A loop of a few instructions: how many guest cycles the host runs in a second.
uint32_t bench_loop(uint32_t rounds);
