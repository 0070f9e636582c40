// Whether RAM still holds the code that a compiled overlay function was made from. Overlay images
// take turns at the same addresses, so generated units ask before each run. Emulation thread only.
#pragma once

#include <stdint.h>

#include "support/c_linkage.h"

struct PsxCodeRange;  // core/code/code_coherence.h

PSX_C_BEGIN

// `expected_crc` is the CRC-32 over all ranges in order.
int psx_overlay_static_code_matches(const struct PsxCodeRange* ranges, uint32_t count,
                                    uint32_t expected_crc);

// The expected CRC of a match whose code covers the address; 0: none. `known` may be null.
uint32_t psx_overlay_resident_crc_at(uint32_t address, int* known);

// After a state load: nothing that was known about code in RAM holds any longer.
void overlay_match_forget_all(void);

// Null pointers are skipped.
void overlay_loader_static_match_stats(uint64_t* rehashes, uint64_t* misses, uint64_t* reuses);

PSX_C_END
