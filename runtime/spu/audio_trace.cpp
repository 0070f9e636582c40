#include "spu/audio_trace.h"

// Nothing is recorded yet.

void audio_trace_init() {}
void audio_trace_set_tap_rate(uint32_t, uint32_t) {}
void audio_trace_note_frame(uint32_t) {}
void audio_trace_event(uint32_t, uint32_t, uint32_t) {}
void audio_trace_pcm(uint32_t, const int16_t*, int) {}
