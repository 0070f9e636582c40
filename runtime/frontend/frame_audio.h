// What the frontend decides about sound for each frame, and the pump to the host carries out.
// Emulation thread only.
#pragma once

#include <cstdint>

#include "support/c_linkage.h"

enum FrameAudioMode {
    FRAME_AUDIO_NORMAL,
    FRAME_AUDIO_SUPPRESSED,  // nothing is pumped: a skipped film
    FRAME_AUDIO_SINK         // sound is made and thrown away: an accelerated load
};

enum { AUDIO_FADE_IN_FRAMES = 1764 };  // 40 ms, set when sound comes back

struct FrameAudio {
    FrameAudioMode mode;
    int fade_in_left;      // sample frames; the pump counts them down
    bool flush_requested;  // after a state load: the pump drops what is queued and clears this
};

PSX_C_BEGIN

extern FrameAudio g_frame_audio;

// The pump takes the present count of underruns as its new start, then clears this.
extern int g_audio_unmute_resync;

extern int g_turbo_audio_sink_enabled;
extern int g_turbo_audio_sink_active;
extern uint64_t g_turbo_audio_sink_frames;  // sample frames thrown away

PSX_C_END

// Once a frame: mutes and sinks as the frame wants it, and moves the sound on.
void pump_frame_audio(bool film_is_skipped, bool load_is_accelerated, bool fast_forward);

// After the game stood still or jumped: old sound is dropped.
void restart_frame_audio();
