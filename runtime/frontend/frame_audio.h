// Decides about sound for each frame; the pump (spu/audio_pump.h) carries it out. Emulation thread
// only.
#pragma once

extern int g_turbo_audio_sink_enabled;
extern int g_turbo_audio_sink_active;

// Once a frame: mutes and sinks as the frame wants it, and moves the sound on.
void pump_frame_audio(bool film_is_skipped, bool load_is_accelerated, bool fast_forward);

// After the game stood still or jumped: old sound is dropped.
void restart_frame_audio();
