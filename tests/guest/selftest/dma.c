// An empty ordering table, written backwards by the clearing channel.
#include "selftest.h"

enum { ENTRIES = 64 };

bool test_dma(void) {
    static uint32_t table[ENTRIES];
    memset(table, 0xEE, sizeof table);
    DMA_ENABLE |= 8 << (4 * DMA_CLEAR);
    DMA_ADDRESS(DMA_CLEAR) = (uint32_t)&table[ENTRIES - 1];
    DMA_BLOCKS(DMA_CLEAR) = ENTRIES;
    DMA_CONTROL(DMA_CLEAR) = 0x11000002;
    while (DMA_CONTROL(DMA_CLEAR) & DMA_BUSY) {
    }
    EXPECT_EQUAL(table[0], 0x00FFFFFF);
    for (int i = 1; i < ENTRIES; i++) {
        EXPECT_EQUAL(table[i], (uint32_t)&table[i - 1] & 0xFFFFFF);
    }
    return true;
}
