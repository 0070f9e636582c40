// Which player gets which gamepad. The launcher shows what the game then does, so both ask here,
// and again whenever a gamepad comes or goes. No state; any thread.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <vector>

struct PluggedGamepad {
    uint32_t id = 0;   // SDL's number of the joystick, which no other one gets later; 0: none
    std::string guid;  // of its model
};

struct GamepadWish {
    bool wanted = false;  // the player plays with a gamepad
    std::string guid;     // of the chosen one; empty: any
    int number = 1;       // of the chosen one, as gamepad_number() tells
    PluggedGamepad last;  // the one that the player had last
};

// For each player the place of a gamepad in `plugged`, or -1. Everybody gets what they chose, or
// keeps what they have; who is left without takes what is left, in the order of the players. So a
// chosen gamepad that is not there has a stand-in, and comes back to its player.
std::vector<int> choose_gamepads(std::span<const GamepadWish> wishes,
                                 std::span<const PluggedGamepad> plugged);

// Two of one model have the same GUID: their places among each other tell them apart, from 1 on.
int gamepad_number(std::span<const PluggedGamepad> plugged, size_t place);
