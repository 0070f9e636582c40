// Remembers what happened to the sound on its way to the host: levels at four taps, and the last
// events. No effect on the sound. Emulation thread only, but for `audio_trace_pcm` on the host's
// tap, which the thread that plays the sound calls.
#pragma once

#include <cstdint>

#include "support/json_values.h"
#include "support/record_ring.h"

enum {
    AUDIO_TAP_SPU_OUT = 0,  // as mixed
    AUDIO_TAP_CD_IN,        // as the drive decoded it
    AUDIO_TAP_HOST,         // as the device gets it
    AUDIO_TAP_DRY,          // voices alone
    AUDIO_TAPS
};

enum {
    AUDIO_EVENT_REGISTER = 1,  // address, value
    AUDIO_EVENT_PUMP,          // frames, fill
    AUDIO_EVENT_PUMP_SKIP,     // bytes queued
    AUDIO_EVENT_UNDERRUN,      // frames; 1 from the resampler, 0 from the queue
    AUDIO_EVENT_MUTE,
    AUDIO_EVENT_UNMUTE,
    AUDIO_EVENT_CD_PUSH,  // guest cycle, frames queued
    AUDIO_EVENT_DMA_IN,   // words, start address in RAM
    AUDIO_EVENT_SILENCE,  // sector, length | start << 14
    AUDIO_EVENT_SINK,     // frames
    AUDIO_EVENT_DMA_OUT
};

struct AudioTapStats {
    uint64_t frames, nonzero, audible;
    int32_t peak;
};

struct AudioTraceStats {
    AudioTapStats taps[AUDIO_TAPS];
    uint64_t pump_calls, pump_skips, underruns, mutes, unmutes;
    uint32_t most_queued, least_queued;  // as the pump found it
    uint64_t events;
};

struct AudioEvent {
    uint64_t mixed_frames;  // of the first tap, at that time
    uint32_t frame;         // of the frontend
    uint16_t type;
    uint32_t value, level;

    void list_fields(uint64_t number, JsonObject& to) const;
};
using AudioEventRing = RecordRing<AudioEvent, 1 << 19>;

// Frames with any sound, frames that can be heard, and the largest magnitude among them.
struct AudioLevels {
    uint32_t nonzero, audible;
    int32_t peak;
};

AudioLevels audio_levels(const int16_t* frames, int count);

void audio_trace_init();
void audio_trace_set_tap_rate(uint32_t tap, uint32_t rate);
uint32_t audio_trace_tap_rate(uint32_t tap);
void audio_trace_note_frame(uint32_t frame);
void audio_trace_event(uint32_t type, uint32_t value, uint32_t level);
void audio_trace_pcm(uint32_t tap, const int16_t* frames, int count);

void audio_trace_get_stats(AudioTraceStats* stats);
uint64_t audio_trace_tap_total(uint32_t tap);  // frames
const AudioEventRing& audio_trace_events_get();

// The taps count samples but keep none: -1.
inline int audio_trace_dump_wav(uint32_t, const char*, int64_t, int) {
    return -1;
}
