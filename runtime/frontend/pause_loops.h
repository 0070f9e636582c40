// The game stands still while a menu is open or somebody holds a pause: the frontend step then
// stays here, inside the guest's VBlank, until that is over. Emulation thread only.
#pragma once

#include <cstdint>

union SDL_Event;

// What stands open over the game.
struct PauseScreen {
    bool (*is_open)();
    bool stops_sound;                              // else it just runs out
    void (*handle_event)(const SDL_Event& event);  // may be null
    bool (*poll)();  // for held buttons; true when the picture changed
};

void run_pause(const PauseScreen& screen);

// Stays in whatever is open, one after the other.
void run_open_pauses();

// Console buttons that player 1 holds: bits as the game gets them, but 1 is pressed. The left stick
// counts as the directional pad.
enum HeldButton : uint16_t {
    HELD_SELECT = 0x0001,
    HELD_R3 = 0x0004,
    HELD_UP = 0x0010,
    HELD_RIGHT = 0x0020,
    HELD_DOWN = 0x0040,
    HELD_LEFT = 0x0080,
    HELD_CIRCLE = 0x2000,
    HELD_CROSS = 0x4000,
    HELD_SQUARE = 0x8000
};
uint16_t held_console_buttons();
