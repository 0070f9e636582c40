// The host's sound device, 16-bit stereo. Whoever opens it here gives it to an owner with a thread
// of its own, since a sound server may take half a second to answer. The owner opens the device,
// watches whether it still asks for sound, and opens it anew where the server was restarted, the
// device pulled out, or none was there before. Emulation thread only; the pull callback runs on
// SDL's sound thread.
#pragma once

#include <cstdint>

struct AudioRequest {
    int32_t rate;
    int32_t format;  // SDL's number of a sample format
    uint8_t channels;
    uint16_t frames_per_buffer;
    void (*pull)(void* user, uint8_t* buffer, int bytes);  // null: sound is queued instead
    void* user;
};

enum AudioDeviceState {
    AUDIO_DEVICE_CLOSED,
    AUDIO_DEVICE_COMING,  // asked for a moment ago
    AUDIO_DEVICE_PLAYS,
    AUDIO_DEVICE_MISSING  // the owner goes on looking for one
};

void psx_sdl_audio_open(const AudioRequest* request);
// Does nothing when none is open. False: a sound server stands still, and what plays there may go
// on reading when it wakes. SDL waits for it, too, when it ends.
bool psx_sdl_audio_close(void);
AudioDeviceState psx_sdl_audio_state(void);

// SDL says that a device is gone: it may have been this one.
void psx_sdl_audio_device_removed(void);

// Keep the pull callback out while its buffer is changed.
void psx_sdl_audio_lock(void);
void psx_sdl_audio_unlock(void);

// ---- Without a pull callback; nothing happens while no device plays ----

void psx_sdl_audio_set_paused(bool paused);
int psx_sdl_audio_queue(const void* pcm, int bytes);  // 0, or -1
uint32_t psx_sdl_audio_queued_size(void);             // bytes
void psx_sdl_audio_clear(void);
