#include "spu/spu_registers.h"

uint16_t spu_read(uint32_t) {
    return 0;
}

void spu_write(uint32_t, uint16_t) {}

uint16_t spu_ctrl_read() {
    return 0;
}
