// What is held on the host's gamepads, in the console's terms. Emulation thread only.
#pragma once

#include <cstdint>

#include "support/c_linkage.h"

struct PlayerInput;

// Gamepad shortcuts. Their codes: 1000 + a mask of SDL's buttons, held together; 1 to 26 and 100 to
// 111 name a button or half an axis, held with Back; 0 is none.
enum {
    SHORTCUT_REWIND = 0,
    SHORTCUT_SAVESTATE_MENU,
    SHORTCUT_FAST_FORWARD,
    SHORTCUT_FAST_FORWARD_TOGGLE
};

PSX_C_BEGIN

int dev_any_input_enabled(void);  // PSX_DEV_INPUT: any device plays for player 1

bool hotkey_shortcut_down(int shortcut, int code);

PSX_C_END

// The console's button word, active low, without the SDL buttons in `held_back`.
uint16_t controller_pad_buttons(const PlayerInput& player, uint32_t held_back);
