// The console's device ports, for all code that runs on it: the BIOS, games and test programs.
#pragma once

#include <stdint.h>

#define PORT8(address) (*(volatile uint8_t*)(address))
#define PORT16(address) (*(volatile uint16_t*)(address))
#define PORT32(address) (*(volatile uint32_t*)(address))

#define SIO_DATA PORT8(0x1F801040)
#define SIO_STAT PORT16(0x1F801044)
#define SIO_MODE PORT16(0x1F801048)
#define SIO_CTRL PORT16(0x1F80104A)
#define SIO_BAUD PORT16(0x1F80104E)

#define I_STAT PORT32(0x1F801070)
#define I_MASK PORT32(0x1F801074)

enum {
    IRQ_VBLANK = 0x001,
    IRQ_GPU = 0x002,
    IRQ_CD = 0x004,
    IRQ_DMA = 0x008,
    IRQ_TIMER0 = 0x010,
    IRQ_TIMER1 = 0x020,
    IRQ_TIMER2 = 0x040,
    IRQ_SERIAL = 0x080,  // pads and memory cards
    IRQ_SPU = 0x200,
    IRQ_LINES = 11
};

enum { DMA_MDEC_IN, DMA_MDEC_OUT, DMA_GPU, DMA_CD, DMA_SPU, DMA_EXPANSION, DMA_CLEAR };

#define DMA_ADDRESS(channel) PORT32(0x1F801080 + 16 * (channel))
#define DMA_BLOCKS(channel) PORT32(0x1F801084 + 16 * (channel))
#define DMA_CONTROL(channel) PORT32(0x1F801088 + 16 * (channel))
#define DMA_BUSY 0x01000000
#define DMA_ENABLE PORT32(0x1F8010F0)
#define DMA_INTERRUPTS PORT32(0x1F8010F4)

#define TIMER_COUNT(timer) PORT32(0x1F801100 + 16 * (timer))
#define TIMER_MODE(timer) PORT32(0x1F801104 + 16 * (timer))
#define TIMER_TARGET(timer) PORT32(0x1F801108 + 16 * (timer))

#define CD_PORT(number) PORT8(0x1F801800 + (number))

#define GP0 PORT32(0x1F801810)
#define GP1 PORT32(0x1F801814)
#define GPU_READ PORT32(0x1F801810)
#define GPU_STATUS PORT32(0x1F801814)

#define MDEC_DATA PORT32(0x1F801820)
#define MDEC_CONTROL PORT32(0x1F801824)

#define SPU(offset) PORT16(0x1F801C00 + (offset))
