// What plugins offer to whoever looks for a fault: commands that they answer and counters that they
// keep. The debug server asks. Commands may be registered while its requests arrive; everything
// else belongs to the emulation thread.
#pragma once

#include <stdint.h>

#include "support/c_linkage.h"

PSX_C_BEGIN

// The command's own result, or -1 without such a command. `output` always ends in a NUL.
int psx_mod_run_command(const char* name, const char* argument, char* output, int capacity);

// Fills at most `capacity` entries of each array: names, sums, and the guest frame of the last
// addition. Returns how many counters there are. `overflow` (may be null) gets what was added to
// counters that found no place.
uint64_t psx_mod_counters_snapshot(const char** names, uint64_t* values, uint64_t* frames,
                                   int capacity, uint64_t* overflow);

PSX_C_END
