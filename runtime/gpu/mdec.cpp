#include "gpu/mdec.h"

uint32_t mdec_read(uint32_t) {
    return 0;
}

void mdec_write(uint32_t, uint32_t) {}
