// Samples and voices that plugins add to the console's own. Banks are numbered 1 to 31, bank 0 is
// sound RAM; voices are numbered 0 to 23. Results are 1, or 0 when refused. Emulation thread only.
#pragma once

#include <stdint.h>

// Copies the samples: whole 16-byte blocks, 512 KiB at most. A bank in use takes only the same
// again.
int spu_register_sample_bank(uint32_t bank, const void* data, uint32_t bytes);
uint32_t spu_sample_bank_epoch(void);  // another number once all banks were freed
void spu_free_sample_banks(void);      // spu_init calls it

// The console's voice reads from the bank from its next key-on.
int spu_bind_next_voice_bank(uint32_t voice, uint32_t bank);

// `registers` is a voice's 16-byte register block. Flags: 1 plays noise, 2 goes into the reverb.
int spu_private_voice_play(uint32_t voice, uint32_t bank, const void* registers, uint32_t flags);
void spu_private_voice_stop(uint32_t voice_mask);
int spu_private_voice_volume(uint32_t voice, int16_t left, int16_t right);
uint32_t spu_private_voice_active(void);  // a mask
