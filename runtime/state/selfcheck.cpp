#include "state/selfcheck.h"

// The check is not built yet: it is off.

void psx_selfcheck_init(CPUState*, uint32_t, uint32_t) {}

bool psx_selfcheck_enabled() {
    return false;
}
bool psx_selfcheck_defer_present() {
    return false;
}
bool psx_selfcheck_resim_active() {
    return false;
}
bool psx_selfcheck_input_locked() {
    return false;
}
bool psx_selfcheck_replay_input() {
    return false;
}

void psx_selfcheck_note_pad(int, uint16_t, const uint8_t[4], uint8_t) {}
bool psx_selfcheck_mash_override(uint16_t*) {
    return false;
}
void psx_selfcheck_finish_frame(bool) {}
void psx_selfcheck_poll(CPUState*, uint32_t) {}
void psx_selfcheck_flush_load() {}
