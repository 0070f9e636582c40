#include "spu/mod_voices.h"

// There are no added voices yet.

int spu_register_sample_bank(uint32_t, const void*, uint32_t) {
    return 0;
}
uint32_t spu_sample_bank_epoch() {
    return 0;
}
int spu_bind_next_voice_bank(uint32_t, uint32_t) {
    return 0;
}
int spu_private_voice_play(uint32_t, uint32_t, const void*, uint32_t) {
    return 0;
}
void spu_private_voice_stop(uint32_t) {}
int spu_private_voice_volume(uint32_t, int16_t, int16_t) {
    return 0;
}
uint32_t spu_private_voice_active() {
    return 0;
}
