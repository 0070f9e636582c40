#include "spu/spu_mixer.h"

// Nothing sounds yet.

void spu_catch_up() {}
void spu_cd_audio_push(const int16_t*, int) {}
void spu_cd_audio_reset() {}
uint32_t spu_output_available() {
    return 0;
}
uint32_t spu_output_pop(int16_t*, uint32_t) {
    return 0;
}
void spu_output_drop(uint32_t) {}
void spu_output_flush() {}
void spu_set_output_gate(int (*)()) {}
void spu_set_pcm_overlay(void (*)(int16_t*, uint32_t)) {}
