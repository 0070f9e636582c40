// The host's sound device, one at a time, 16-bit stereo. Everything is a no-op while it is closed.
// Emulation thread only; the pull callback runs on SDL's audio thread.
#pragma once

#include <cstdint>

#include "support/c_linkage.h"

struct AudioRequest {
    int32_t rate;
    int32_t format;  // SDL's number of a sample format
    uint8_t channels;
    uint16_t frames_per_buffer;
    void (*pull)(void* user, uint8_t* buffer, int bytes);  // null: sound is queued instead
    void* user;
};

PSX_C_BEGIN

bool psx_sdl_audio_is_open(void);

// Fills `obtained` with what was opened. 0 when it failed, or when a device is open.
uint32_t psx_sdl_audio_open(const AudioRequest* request, AudioRequest* obtained);
void psx_sdl_audio_close(uint32_t device);

int psx_sdl_audio_resume(void);  // 0, or -1
void psx_sdl_audio_set_paused(uint32_t device, bool paused);

// Keep the pull callback out while its buffer is changed.
void psx_sdl_audio_lock(uint32_t device);
void psx_sdl_audio_unlock(uint32_t device);

int psx_sdl_audio_queue(uint32_t device, const void* pcm, int bytes);  // 0, or -1
uint32_t psx_sdl_audio_queued_size(void);                              // bytes
void psx_sdl_audio_clear(void);

PSX_C_END
