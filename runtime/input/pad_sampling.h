// Turns keyboard, gamepads and mouse into the console's two pads, once a frame. Emulation thread
// only.
#pragma once

#include <cstdint>

#include "support/c_linkage.h"

struct PlayerInput;

// What keeps live input from the game; the frontend fills it.
struct InputContext {
    bool netplay_active, netplay_resimulating;
    bool selfcheck_locked, selfcheck_resimulating;
    bool render_pass_active;
    bool headless;
    bool savestate_menu_open, rewind_open;
    bool input_guard;
    bool ui_capture;
};

PSX_C_BEGIN

bool pad_ext_live(const InputContext* context);

void sample_pad_into_sio(void);
void apply_input_override_to_sio(uint16_t buttons);  // active low, on port 0
void env_pad_hold_apply(void);                       // PSX_HOLD_PADS

PSX_C_END

// The pad mode that the game is shown: 1 analog, 2 digital.
int effective_player_mode_for_sio(const PlayerInput& player, int port);
