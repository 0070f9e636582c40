#include "input/psx_keybinds.h"

#include <algorithm>

// No key presses a button yet.

void psx_keybinds_init(const char*) {}
void psx_keybinds_clear_session_players() {}
uint16_t psx_keybinds_pad_word(const bool*, int) {
    return 0xFFFF;
}
void psx_keybinds_host_keys(const bool* keys, bool free_keys[HOST_KEYS]) {
    std::copy_n(keys, HOST_KEYS, free_keys);
}
