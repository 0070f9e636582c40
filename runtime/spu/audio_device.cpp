#include "spu/audio_device.h"

// No device opens yet.

uint32_t psx_sdl_audio_open(const AudioRequest*, AudioRequest*) {
    return 0;
}
void psx_sdl_audio_close(uint32_t) {}
int psx_sdl_audio_resume() {
    return -1;
}
void psx_sdl_audio_set_paused(uint32_t, bool) {}
void psx_sdl_audio_lock(uint32_t) {}
void psx_sdl_audio_unlock(uint32_t) {}
int psx_sdl_audio_queue(uint32_t, const void*, int) {
    return -1;
}
uint32_t psx_sdl_audio_queued_size() {
    return 0;
}
void psx_sdl_audio_clear() {}
