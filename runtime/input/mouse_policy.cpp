#include "input/mouse_policy.h"

int psx_local_mouse_installed() {
    return 0;
}
void psx_local_mouse_clear() {}
void psx_local_mouse_reset() {}
void psx_local_mouse_begin(SDL_Window*, bool) {}
bool psx_local_mouse_event(const SDL_Event*) {
    return false;
}
void psx_local_mouse_pad(bool, uint16_t, uint8_t[2]) {}
