#include "input/wheel_force.h"

// No wheel is driven yet.

void psx_jogcon_ffb_set_player_enabled(int) {}
int psx_jogcon_ffb_player_enabled() {
    return 0;
}
bool psx_jogcon_haptic_open(JogconHaptic*, SDL_Joystick*) {
    return false;
}
void psx_jogcon_haptic_close(JogconHaptic*) {}
void psx_jogcon_haptic_play(JogconHaptic*, int16_t, int16_t, uint32_t) {}
void psx_jogcon_haptic_stop(JogconHaptic*) {}
