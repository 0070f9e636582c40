#include "mods/texture_banks.h"

int mod_texture_banks_begin_session(int) {
    return 1;
}
void psx_mod_set_texture_bank_resolver(PsxModTextureBankResolver) {}
void psx_mod_set_texture_bank_batching(int) {}
const uint16_t* mod_texture_bank_pixels(int, int*, int*) {
    return nullptr;
}
int mod_texture_bank_batchable(int, int, uint32_t) {
    return 0;
}
int mod_texture_packet_bank(uint32_t, const uint32_t*, int) {
    return 0;
}
int mod_texture_packet_precision(uint32_t, float*, float*) {
    return 0;
}
