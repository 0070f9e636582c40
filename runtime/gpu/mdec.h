// The movie decoder. The memory bus reaches it through the data port 0x1F801820 and the control
// port 0x1F801824, whole words only; DMA feeds and empties it. Emulation thread only.
#pragma once

#include <stdint.h>

#include "support/c_linkage.h"

PSX_C_BEGIN

void mdec_init(void);

uint32_t mdec_read(uint32_t address);
void mdec_write(uint32_t address, uint32_t value);

// The DMA channels' side. The first two say whether a word can move now.
int mdec_dma_write_ready(void);
int mdec_dma_read_ready(void);
void mdec_dma_write_word(uint32_t word);
// Little-endian words, until none is accepted; returns how many were taken.
uint32_t mdec_dma_write_words(const void* words, uint32_t count);
uint32_t mdec_dma_read_word(void);

// Whether a picture was decoded within so many hundredths of a second of guest time.
int mdec_recently_active(uint32_t hundredths);
uint32_t mdec_get_decode_count(void);

// Section 15 of save states; its size depends on what is being decoded. 1 on success.
uint32_t mdec_snapshot_bytes(void);
int mdec_snapshot_write(void* buffer);
int mdec_snapshot_validate(const void* data, uint32_t length);
int mdec_snapshot_read(const void* data, uint32_t length);

PSX_C_END
