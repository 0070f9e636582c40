// Which host device plays on which port. Start-up fills what the player chose; plugging and
// unplugging is followed from then on. Emulation thread only.
#pragma once

#include <cstdint>
#include <string>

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
    char guid[40] = "";  // of the gamepad; "": any
    int number = 1;      // among those of its model
    int pad_mode = 1;    // 1 analog, 2 digital and not to be reconfigured
    int deadzone = -1;   // less than 0: the common one
    SDL_Gamepad* gamepad = nullptr;
    int32_t instance = -1;            // SDL's number of the joystick
    int32_t preferred_instance = -1;  // the one that the port had last
    bool wheel = false;
    JogconHaptic haptic;
};

extern PlayerInput g_players[2];

// Opens what was plugged in, gives up what is gone, and plugs the console's pads in anew: they
// forget what the game has set up.
void refresh_player_devices(void);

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
