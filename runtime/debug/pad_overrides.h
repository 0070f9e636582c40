// What tools press on the console's pads, in place of the players: buttons that are held for some
// frames or until they are let go, and routes, scripts of buttons by frames. They come last, after
// keyboard, gamepads and mods, so the game sees them whatever else happens. Buttons are active-low
// words: 0xFFFF is nothing pressed. Ports count from 0. Emulation thread only.
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

struct PadOverride {
    int buttons = -1;    // -1: as the player has them
    int frames = 0;      // that are left; 0 or less: until it is taken back
    bool shown = false;  // the game has had it for a frame or a part of one
    int connected = -1;  // 0 or 1; -1: plugged in while there are buttons
};

struct PadSticks {
    uint8_t axes[4] = {0x80, 0x80, 0x80, 0x80};  // left x and y, right x and y
};

// Stands for the player's own device on the first port: overrides still go before it.
struct HostPadLayer {
    bool on = false;
    uint16_t buttons = 0xFFFF;
    PadSticks sticks;
    uint8_t triggers[2] = {};
};

struct RouteStep {
    uint32_t frames;
    uint16_t buttons;
};

struct InputRoute {
    std::vector<RouteStep> steps;
    bool active = false;
    bool waits_for_load = false;  // of a saved state
    int port = 0;
    uint32_t step = 0, frames_left = 0;
    bool shown = false;  // as above
    uint64_t start_frame = 0;
};
inline constexpr size_t MOST_ROUTE_STEPS = 4096;

struct PadOverrides {
    PadOverride ports[2];
    bool has_sticks = false;  // of the first port
    PadSticks sticks;
    bool has_triggers = false;
    uint8_t triggers[2] = {};
    int pad_type = -1;  // PAD_...; -1: as the player has it
    HostPadLayer host;
    InputRoute route;
};

extern PadOverrides g_pad_overrides;

void pad_override_clear(int port);  // the pad is as the player has it, also whether it is there
void pad_overrides_changed();       // after every change of the above
