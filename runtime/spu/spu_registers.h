// The sound processor's registers (0x1F801C00 to 0x1F801FFF), halfwords, and its 512 KiB of sound
// RAM. Every access brings the sound up to the present guest cycle first, so that a change is heard
// from the sample at which guest time stands. Emulation thread only.
#pragma once

#include <stdint.h>

#include "spu/spu_tables.h"

void spu_init(void);

uint16_t spu_read(uint32_t address);
void spu_write(uint32_t address, uint16_t value);

uint16_t spu_ctrl_read(void);  // bit 6: the SPU interrupt is enabled

// DMA channel 4: one word to or from sound RAM at the transfer address, which moves on.
void spu_dma_write(uint32_t word);
uint32_t spu_dma_read(void);

uint8_t* spu_get_ram_ptr(void);    // SPU_RAM_BYTES
uint32_t spu_get_ram_bytes(void);  // the same number

// Copies sound RAM without any effect on the console; returns the bytes that exist there.
uint32_t spu_ram_peek(uint32_t position, void* bytes, uint32_t length);

// ---- When the next interrupt may come -----------------------------------------------------------

// Guest time so need not stop at every sample while the guest waits for an interrupt.

// No sample before this guest cycle raises the interrupt. 0: not known.
uint64_t spu_irq_free_until(void);

void spu_foresee_irq(void);

// A register or sound RAM was written.
void spu_forget_irq_forecast(void);
