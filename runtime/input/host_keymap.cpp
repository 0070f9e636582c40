#include "input/host_keymap.h"

// No hotkey is bound yet.

void host_keymap_load(const char*) {}
bool host_keymap_match_event(int, uint32_t, uint32_t, uint16_t) {
    return false;
}
bool host_keymap_down(int, const bool*, uint16_t) {
    return false;
}
void host_keymap_label(int, char* text, size_t) {
    text[0] = '\0';
}
