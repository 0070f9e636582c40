#include "spu/audio_pump.h"

#include <cstring>

// No sound reaches the host yet.

int sdl_audio_pump(int) {
    return 0;
}
void sdl_audio_pump_midframe() {}
int spu_output_suppressed() {
    return 0;
}
int audio_legacy_mode() {
    return 0;
}
void sdl_drc_callback(void*, uint8_t* buffer, int bytes) {
    memset(buffer, 0, size_t(bytes));
}

void psx_audio_sync_set_enabled(int) {}
int psx_audio_sync_enabled() {
    return 0;
}
int psx_audio_sync_target(int buffer_ms) {
    return buffer_ms;
}
