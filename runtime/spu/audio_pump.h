// Moves mixed sound from the console to the host, once a frame and in between. Emulation thread
// only, but for the pull callback.
#pragma once

#include <cstdint>

struct AudioOutputStats {
    double fill_ms, target_ms;
    uint64_t underruns, overflow_drops;  // frames; calls in legacy mode
    double correction;                   // of the playing rate
    bool legacy;
    uint32_t host_rate;
};

// What the frontend decides about sound for each frame, and the pump carries out.
enum FrameAudioMode {
    FRAME_AUDIO_NORMAL,
    FRAME_AUDIO_SUPPRESSED,  // nothing is pumped: a skipped film
    FRAME_AUDIO_SINK         // sound is made and thrown away: an accelerated load
};

enum { AUDIO_FADE_IN_FRAMES = 1764 };  // 40 ms, set when sound comes back

struct FrameAudio {
    FrameAudioMode mode = FRAME_AUDIO_NORMAL;
    int fade_in_left = 0;  // sample frames; the pump counts them down
    bool flush_requested =
        false;  // after a state load: the pump drops what is queued and clears this
};

extern FrameAudio g_frame_audio;

// The pump takes the present count of underruns as its new start, then clears this.
extern int g_audio_unmute_resync;

extern uint64_t g_turbo_audio_sink_frames;  // sample frames thrown away

int sdl_audio_pump(int sink);  // sinking throws the sound away; returns the frames moved
void sdl_audio_pump_midframe(void);

// While the game stands still. A device that is simply stopped clicks.
void sdl_audio_hold(bool hold);

// The gate for spu_set_output_gate: no sound while frames are replayed or a film is skipped.
int spu_output_suppressed(void);

// TESSARUNE_AUDIO_LEGACY: sound is queued on the device instead of pulled.
int audio_legacy_mode(void);

// The pull callback for the device.
void sdl_drc_callback(void* user, uint8_t* buffer, int bytes);

// 0 while there is no device.
int psx_audio_out_stats(AudioOutputStats* stats);

// ---- Sound that leads the pace ----

void psx_audio_sync_set_enabled(int on);
int psx_audio_sync_enabled(void);
int psx_audio_sync_target(int buffer_ms);  // 80 while it is on, else the argument
