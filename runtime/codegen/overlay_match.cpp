#include "codegen/overlay_match.h"

#include <initializer_list>

int psx_overlay_static_code_matches(const PsxCodeRange*, uint32_t, uint32_t) {
    return 0;
}

uint32_t psx_overlay_resident_crc_at(uint32_t, int* known) {
    if (known) {
        *known = 0;
    }
    return 0;
}

void overlay_loader_static_match_stats(uint64_t* rehashes, uint64_t* misses, uint64_t* reuses) {
    for (uint64_t* counter : {rehashes, misses, reuses}) {
        if (counter) {
            *counter = 0;
        }
    }
}
