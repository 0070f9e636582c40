// The console's device ports, for all code that runs on it: the BIOS, games and test programs.
#pragma once

#include <stdint.h>

#define PORT8(address) (*(volatile uint8_t*)(address))
#define PORT16(address) (*(volatile uint16_t*)(address))
#define PORT32(address) (*(volatile uint32_t*)(address))

// ---- Serial port: pads and memory cards ----

#define SIO_DATA PORT8(0x1F801040)
#define SIO_STAT PORT16(0x1F801044)
#define SIO_MODE PORT16(0x1F801048)
#define SIO_CTRL PORT16(0x1F80104A)
#define SIO_BAUD PORT16(0x1F80104E)

enum { SIO_STAT_RECEIVED = 0x002, SIO_STAT_ACKNOWLEDGE = 0x080, SIO_STAT_INTERRUPT = 0x200 };

// SIO_CTRL_SELECT also enables the interrupt that a device raises when it acknowledges a byte.
enum { SIO_CTRL_SELECT = 0x1003, SIO_CTRL_ACKNOWLEDGE = 0x0010, SIO_CTRL_PORT_BIT = 13 };

// ---- Interrupts ----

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
    IRQ_SPU = 0x200
};

enum { IRQ_LINES = 11 };  // number of interrupts, with those that have no name here

// ---- DMA ----

enum { DMA_MDEC_IN, DMA_MDEC_OUT, DMA_GPU, DMA_CD, DMA_SPU, DMA_EXPANSION, DMA_CLEAR };

#define DMA_ADDRESS(channel) PORT32(0x1F801080 + 16 * (channel))
#define DMA_BLOCKS(channel) PORT32(0x1F801084 + 16 * (channel))
#define DMA_CONTROL(channel) PORT32(0x1F801088 + 16 * (channel))
#define DMA_ENABLE PORT32(0x1F8010F0)
#define DMA_INTERRUPTS PORT32(0x1F8010F4)

#define DMA_CHANNEL(channel) (8 << 4 * (channel))           // for DMA_ENABLE
#define RAM_OFFSET(pointer) ((uint32_t)(pointer)&0x1FFFFF)  // for DMA_ADDRESS

// For DMA_CONTROL.
enum {
    DMA_FROM_RAM = 0x00000001,
    DMA_BACKWARDS = 0x00000002,
    DMA_IN_BLOCKS = 0x00000200,  // each block waits until the device is ready
    DMA_LIST = 0x00000400,       // linked packets for the GPU
    DMA_START = 0x01000000,
    DMA_BUSY = DMA_START,     // the channel clears this bit at the end
    DMA_TRIGGER = 0x10000000  // starts without waiting for the device
};

// ---- Timers ----

#define TIMER_COUNT(timer) PORT32(0x1F801100 + 16 * (timer))
#define TIMER_MODE(timer) PORT32(0x1F801104 + 16 * (timer))
#define TIMER_TARGET(timer) PORT32(0x1F801108 + 16 * (timer))

// For TIMER_MODE. Without a source, a timer counts every CPU cycle.
enum {
    TIMER_GATED = 0x001,       // pauses during HBlank (timer 0) or VBlank (timer 1)
    TIMER_TO_TARGET = 0x008,   // restarts from 0 at the target, not at 0xFFFF
    TIMER_INTERRUPTS = 0x010,  // interrupts at the target
    TIMER_REPEATS = 0x040,     // ... every time, not only once
    TIMER_PERIODIC = TIMER_TO_TARGET | TIMER_INTERRUPTS | TIMER_REPEATS,
    TIMER_LINES = 0x100,   // timer 1 counts scanlines, timer 0 dots
    TIMER_EIGHTHS = 0x200  // timer 2 counts every eighth cycle
};

// ---- Disc drive ----

// Port 0 selects the page of the other three.
#define CD_PORT(number) PORT8(0x1F801800 + (number))

enum { CD_REQUEST_DATA = 0x80 };                             // for port 3 on page 0
enum { CD_ACKNOWLEDGE = 0x1F, CD_CLEAR_PARAMETERS = 0x40 };  // for port 3 on page 1

// ---- GPU ----

#define GP0 PORT32(0x1F801810)
#define GP1 PORT32(0x1F801814)
#define GPU_READ PORT32(0x1F801810)
#define GPU_STATUS PORT32(0x1F801814)

enum {
    GPU_INTERRUPT = 0x01000000,
    GPU_READY = 0x04000000,    // for a command
    GPU_HAS_DATA = 0x08000000  // after GP0_DOWNLOAD
};

// Some commands for GP0, whose lower bits are parameters.
#define GP0_CLEAR_CACHE 0x01000000
#define GP0_FILL 0x02000000
#define GP0_INTERRUPT 0x1F000000
#define GP0_RECTANGLE 0x60000000  // in one colour
#define GP0_UPLOAD 0xA0000000     // to VRAM
#define GP0_DOWNLOAD 0xC0000000   // from VRAM
#define GP0_MODE 0xE1000000       // texture page, blending and the following bits
#define GP0_DITHERING 0x200
#define GP0_DRAW_TO_DISPLAY 0x400
#define GP0_AREA_START 0xE3000000
#define GP0_AREA_END 0xE4000000
#define GP0_ORIGIN 0xE5000000

// Commands for GP1.
#define GP1_RESET 0x00000000
#define GP1_CLEAR_COMMANDS 0x01000000
#define GP1_ACKNOWLEDGE 0x02000000  // the interrupt of GP0_INTERRUPT
#define GP1_DISPLAY_ON 0x03000000
#define GP1_DISPLAY_OFF 0x03000001
#define GP1_DMA_OFF 0x04000000
#define GP1_DMA_TO_GPU 0x04000002
#define GP1_DMA_FROM_GPU 0x04000003
#define GP1_DISPLAY_START 0x05000000                                  // position in VRAM
#define GP1_COLUMNS(first, end) (0x06000000 | (end) << 12 | (first))  // in GPU cycles
#define GP1_ROWS(first, end) (0x07000000 | (end) << 10 | (first))
#define GP1_MODE 0x08000000

// ---- Movie decoder ----

#define MDEC_DATA PORT32(0x1F801820)
#define MDEC_CONTROL PORT32(0x1F801824)
#define MDEC_RESET 0x80000000
#define MDEC_ENABLE_DMA 0x60000000

// ---- Sound processor ----

#define SPU(offset) PORT16(0x1F801C00 + (offset))

// Offsets of a voice's registers from 16 * voice. Addresses are in units of 8 bytes.
enum {
    SPU_LEFT = 0x0,
    SPU_RIGHT = 0x2,
    SPU_PITCH = 0x4,  // 0x1000 is 44100 Hz
    SPU_START = 0x6,
    SPU_ENVELOPE = 0x8,  // two registers
    SPU_REPEAT = 0xE
};

// Offsets of the other registers. Volumes have a second register for the right side.
enum {
    SPU_MAIN_VOLUME = 0x180,
    SPU_REVERB_VOLUME = 0x184,
    SPU_KEY_ON = 0x188,
    SPU_KEY_OFF = 0x18C,
    SPU_REVERB_VOICES = 0x198,
    SPU_ENDED = 0x19C,
    SPU_REVERB_BASE = 0x1A2,
    SPU_TRANSFER_ADDRESS = 0x1A6,
    SPU_TRANSFER_DATA = 0x1A8,
    SPU_CONTROL = 0x1AA,
    SPU_TRANSFER_MODE = 0x1AC,
    SPU_CD_VOLUME = 0x1B0,
    SPU_REVERB = 0x1C0
};

// For SPU_CONTROL.
enum {
    SPU_ON = 0xC000,  // and not muted
    SPU_REVERB_ON = 0x0080,
    SPU_DMA_READ = 0x0030,
    SPU_DMA_WRITE = 0x0020,
    SPU_MANUAL_WRITE = 0x0010,
    SPU_CD_SOUND = 0x0001
};
