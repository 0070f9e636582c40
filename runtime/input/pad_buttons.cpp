#include "input/pad_buttons.h"

// Nothing is held yet.

int dev_any_input_enabled() {
    return 0;
}
bool hotkey_shortcut_down(int, int) {
    return false;
}
uint16_t controller_pad_buttons(const PlayerInput&, uint32_t) {
    return 0xFFFF;
}
