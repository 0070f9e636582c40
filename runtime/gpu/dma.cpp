#include "gpu/dma.h"

void dma_init() {}

uint32_t dma_read(uint32_t) {
    return 0;
}

void dma_write(uint32_t, uint32_t) {}

void dma_write_masked(uint32_t, uint32_t, uint32_t) {}

void dma_host_cdrom_write(uint32_t, const void*, uint32_t, int32_t) {}

uint32_t dma_snapshot_bytes() {
    return 0;
}
int dma_snapshot_write(void*) {
    return 1;
}
int dma_snapshot_read(const void*, uint32_t length) {
    return length == 0;
}

void dma_advance(uint32_t) {}

uint32_t dma_cycles_to_internal_event() {
    return 0xFFFFFFFF;
}

uint32_t dma_cycles_to_irq(uint32_t) {
    return 0xFFFFFFFF;
}

uint32_t dma_cycles_to_deliverable_irq(uint32_t) {
    return 0xFFFFFFFF;
}

int dma_cdrom_transfer_active() {
    return 0;
}

int32_t g_dma_cur_ch = -1;
uint32_t g_dma_cur_madr, g_dma_cur_bcr;
uint32_t g_dma_initiator_pc;
