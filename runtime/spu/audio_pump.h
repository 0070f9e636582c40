// Moves mixed sound from the console to the host, once a frame and in between. Emulation thread
// only, but for the pull callback.
#pragma once

#include <cstdint>

#include "support/c_linkage.h"

PSX_C_BEGIN

int sdl_audio_pump(int sink);  // sinking throws the sound away; returns the frames moved
void sdl_audio_pump_midframe(void);

// The gate for spu_set_output_gate: no sound while frames are replayed or a film is skipped.
int spu_output_suppressed(void);

// TESSARUNE_AUDIO_LEGACY: sound is queued on the device instead of pulled.
int audio_legacy_mode(void);

// The pull callback for the device.
void sdl_drc_callback(void* user, uint8_t* buffer, int bytes);

// ---- Sound that leads the pace ----

void psx_audio_sync_set_enabled(int on);
int psx_audio_sync_enabled(void);
int psx_audio_sync_target(int buffer_ms);  // 80 while it is on, else the argument

PSX_C_END
