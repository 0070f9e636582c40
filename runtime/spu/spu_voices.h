// Plays the voices: ADPCM blocks, envelopes, sweeps and noise. The mixer asks for a block of sound
// and calls `spu_play_due_voices` for every frame of it, in order. Emulation thread only.
#pragma once

#include <cstdint>

#include "spu/spu_state.h"

inline constexpr uint32_t SPU_MAX_FRAMES = 2048;  // of a block of sound

// What the voices add up to in the present block of sound, frame by frame.
struct SpuVoiceMix {
    int32_t dry[2][SPU_MAX_FRAMES];
    int32_t to_reverb[2][SPU_MAX_FRAMES];
    int16_t first_captured[SPU_MAX_FRAMES];   // voice 1
    int16_t second_captured[SPU_MAX_FRAMES];  // voice 3
    uint64_t due[SPU_MAX_FRAMES];             // voices whose next ADPCM block begins with a frame
};

extern SpuVoiceMix g_spu_voice_mix;

void spu_begin_voices(uint32_t frames);
void spu_play_due_voices(uint32_t frame, uint32_t frames);

// One step of a volume sweep, as the register asks for it.
void spu_step_sweep(SpuSweep& sweep, uint16_t volume_register);

// Frames that pass before the voice reads a block at the interrupt address, or may do so; at most
// `max_frames`. Holds until a register or sound RAM is written.
uint32_t spu_frames_to_irq_block(uint32_t voice, uint32_t max_frames);
