#include "spu/spu_registers.h"

uint16_t spu_read(uint32_t) {
    return 0;
}

void spu_write(uint32_t, uint16_t) {}

uint16_t spu_ctrl_read() {
    return 0;
}

void spu_init() {}
void spu_dma_write(uint32_t) {}
uint32_t spu_dma_read() {
    return 0;
}

uint8_t* spu_get_ram_ptr() {
    static uint8_t ram[SPU_RAM_BYTES];
    return ram;
}
uint32_t spu_get_ram_bytes() {
    return SPU_RAM_BYTES;
}
