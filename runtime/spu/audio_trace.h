// Remembers what happened to the sound on its way to the host. No effect on it. Emulation thread
// only, but for the host's own tap.
#pragma once

#include <stdint.h>

#include "support/c_linkage.h"

enum { AUDIO_TAP_SPU_OUT = 0, AUDIO_TAP_CD_IN, AUDIO_TAP_HOST, AUDIO_TAP_DRY };

enum {
    AUDIO_EVENT_REGISTER = 1,
    AUDIO_EVENT_PUMP,  // frames, fill
    AUDIO_EVENT_PUMP_SKIP,
    AUDIO_EVENT_UNDERRUN,
    AUDIO_EVENT_MUTE,
    AUDIO_EVENT_UNMUTE,
    AUDIO_EVENT_CD_PUSH,
    AUDIO_EVENT_DMA_IN,   // words, start address in RAM
    AUDIO_EVENT_SILENCE,  // sector, length | start << 14
    AUDIO_EVENT_SINK,
    AUDIO_EVENT_DMA_OUT
};

PSX_C_BEGIN

void audio_trace_init(void);
void audio_trace_set_tap_rate(uint32_t tap, uint32_t rate);
void audio_trace_note_frame(uint32_t frame);
void audio_trace_event(uint32_t type, uint32_t value, uint32_t level);
void audio_trace_pcm(uint32_t tap, const int16_t* frames, int count);

PSX_C_END
