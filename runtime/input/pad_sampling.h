// Turns keyboard, gamepads and mouse into the console's two pads, once a frame, with what mods make
// of them. Ports count from 0. Emulation thread only.
#pragma once

#include <cstdint>

#include "input/console_pads.h"

// Snaps stick noise around the centre and replaces unknown types, so that every peer sees the same
// bytes. Null is ignored.
void psx_netplay_normalize_pad(PsxNetPad* record);

// Feeds the record to the pad on a serial port (0 or 1); other ports and null are ignored.
void psx_pad_apply_to_sio(int port, const PsxNetPad* record);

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

bool pad_ext_live(const InputContext* context);  // whether the mouse may play

void sample_pad_into_sio(void);
void apply_input_override_to_sio(uint16_t buttons);  // active low, on port 0

// PSX_HOLD_PADS holds the buttons of one or both ports in every frame: active-low words in
// hexadecimal, with a comma between them.
void env_pad_hold_apply(void);

// What a mod that changes the pad is told about the player's gamepad: PSX_MOD_PAD_... flags of
// input/mod_pads.h, and how far the triggers are pressed, 0 to 255.
typedef struct PadHostExtras {
    uint32_t flags;
    uint32_t left_trigger, right_trigger;
} PadHostExtras;
void pad_ext_host_extras(int port, PadHostExtras* extras);

// What the port's own device says, and nobody else: the local player's part of a netplay frame.
// False without a device; the record is then at rest.
bool capture_pad_slot_exclusive(int port, PsxNetPad* record);

// What a mod makes of the local player's record before the other players get it.
void transform_match_pad(int port, PsxNetPad* record);

// The buttons that a player holds on whatever plays for them, active low and without sticks: the
// one answer for the game's pads and for menus. `keys` is g_host_input.free, or less of it.
uint16_t player_pad_buttons(int port, const bool* keys);

// A record of player 1's pad type that presses these buttons, active low.
PsxNetPad pad_of_buttons(uint16_t buttons);

// The pad mode that the game is shown: 1 analog, 2 digital.
int effective_player_mode_for_sio(const PlayerInput& player, int port);
