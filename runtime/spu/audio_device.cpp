#include "spu/audio_device.h"

#include <SDL3/SDL.h>

#include <algorithm>

namespace {

struct {
    SDL_AudioStream* stream;
    void (*pull)(void* user, uint8_t* buffer, int bytes);
    void* user;
} s;

constexpr uint32_t DEVICE = 1;  // there is only one

// On SDL's audio thread, under the stream's lock.
void feed(void*, SDL_AudioStream* stream, int wanted, int) {
    uint8_t buffer[16384];
    while (s.pull && wanted > 0) {
        const int bytes = std::min(wanted, int(sizeof buffer));
        s.pull(s.user, buffer, bytes);
        if (!SDL_PutAudioStreamData(stream, buffer, bytes)) {
            return;
        }
        wanted -= bytes;
    }
}

}  // namespace

uint32_t psx_sdl_audio_open(const AudioRequest* request, AudioRequest* obtained) {
    if (!request || s.stream) {
        return 0;
    }
    const SDL_AudioSpec spec = {SDL_AudioFormat(request->format), request->channels, request->rate};
    s.pull = request->pull;
    s.user = request->user;
    s.stream = SDL_OpenAudioDeviceStream(SDL_AUDIO_DEVICE_DEFAULT_PLAYBACK, &spec,
                                         s.pull ? feed : nullptr, nullptr);
    if (!s.stream) {
        return 0;
    }
    if (obtained) {
        *obtained = *request;
    }
    return DEVICE;
}

bool psx_sdl_audio_is_open() {
    return s.stream;
}

void psx_sdl_audio_close(uint32_t) {
    if (s.stream) {
        SDL_DestroyAudioStream(s.stream);
        s = {};
    }
}

int psx_sdl_audio_resume() {
    return s.stream && SDL_ResumeAudioStreamDevice(s.stream) ? 0 : -1;
}

void psx_sdl_audio_set_paused(uint32_t, bool paused) {
    if (s.stream && paused) {
        SDL_PauseAudioStreamDevice(s.stream);
    } else if (s.stream) {
        SDL_ResumeAudioStreamDevice(s.stream);
    }
}

void psx_sdl_audio_lock(uint32_t) {
    if (s.stream) {
        SDL_LockAudioStream(s.stream);
    }
}

void psx_sdl_audio_unlock(uint32_t) {
    if (s.stream) {
        SDL_UnlockAudioStream(s.stream);
    }
}

int psx_sdl_audio_queue(uint32_t, const void* pcm, int bytes) {
    return s.stream && SDL_PutAudioStreamData(s.stream, pcm, bytes) ? 0 : -1;
}

uint32_t psx_sdl_audio_queued_size() {
    return s.stream ? uint32_t(std::max(SDL_GetAudioStreamQueued(s.stream), 0)) : 0;
}

void psx_sdl_audio_clear() {
    if (s.stream) {
        SDL_ClearAudioStream(s.stream);
    }
}
