// Which host device plays on which port. Start-up fills what the player chose; plugging and
// unplugging is followed from then on. Emulation thread only.
#pragma once

#include <cstdint>
#include <string>

#include "input/gamepad_choice.h"

struct SDL_Gamepad;
struct SDL_Haptic;

enum { INPUT_NONE = 0, INPUT_KEYBOARD, INPUT_GAMEPAD };

// Force feedback of a steering wheel; effects are SDL's numbers, -1 for none.
struct JogconHaptic {
    SDL_Haptic* device = nullptr;
    int constant_effect = -1;
    int spring_effect = -1;
};

struct PlayerInput {
    int kind = INPUT_NONE;
    std::string guid;   // of the gamepad that the player chose; empty: any
    int number = 1;     // among those of its model
    int pad_mode = 1;   // 1 analog, 2 digital and not to be reconfigured
    int deadzone = -1;  // less than 0: the common one
    SDL_Gamepad* gamepad = nullptr;
    PluggedGamepad open;  // what SDL says of it
    PluggedGamepad last;  // the one that stays with this player, see gamepad_was_used()
    bool wheel = false;
    JogconHaptic haptic;
};

extern PlayerInput g_players[2];

// Opens what was plugged in, gives up what is gone, and plugs the console's pads in anew: they
// forget what the game has set up.
void refresh_player_devices(void);

// The player has pressed something on it, so it is theirs from now on. One that nobody has chosen
// or touched goes to whoever loses their own.
void gamepad_was_used(uint32_t id);

// A port is without the gamepad that it wants, and there is one for it.
bool gamepad_waits_for_port(int port);

bool psx_controller_name_is_wheel(const char* name);

void close_player(PlayerInput& player);  // stops its motors first

// What a player's device setting names: "none", "keyboard", any gamepad, or one by its GUID. Two of
// one model have the same; a number behind it tells them apart.
struct InputDevice {
    int kind = INPUT_NONE;  // INPUT_...
    std::string guid;       // empty: any gamepad
    int number = 1;
};

InputDevice input_device(const std::string& setting);
std::string input_device_setting(const InputDevice& device);
