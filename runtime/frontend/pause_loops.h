// The game stands still while a menu is open or somebody holds a pause: the frontend step then
// stays here, inside the guest's VBlank, until that is over. Emulation thread only.
#pragma once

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
