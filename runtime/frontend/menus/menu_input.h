// What players ask a menu for, from keys and the first player's pad alike, as MENU_INPUT_... of
// frontend/menus/menu_model.h. Every menu reads this, so that all of them work alike. Emulation
// thread only.
#pragma once

#include <cstdint>
#include <optional>
#include <utility>
#include <vector>

#include "frontend/menus/menu_model.h"

union SDL_Event;

struct MenuInputs {
    uint32_t held = 0;      // a bit for each MENU_INPUT_...
    uint32_t pressed = 0;   // since the last turn
    uint32_t repeated = 0;  // directions that are held and count once more
    uint16_t buttons = 0;   // of the console's pad, pressed since the last turn: BUTTON_...

    bool holds(int input) const { return held >> input & 1; }
    bool asks(int input) const { return (pressed | repeated) >> input & 1; }
};

// The same from a single event, for a menu that is handed events: the MENU_INPUT_... of a key or
// gamepad button that went down.
std::optional<int> menu_input_of(const SDL_Event& event);

// One menu's view: it asks once a turn, after host_input_sample().
class MenuInputReader {
  public:
    // The menu's own keys: scancodes that are no buttons of the pad in it.
    explicit MenuInputReader(std::vector<int> own_keys = {}) : own_keys_(std::move(own_keys)) {}

    // What is down already opened the menu, and does nothing until it is let go.
    void ignore_held();
    MenuInputs read(uint64_t now_ms);

  private:
    uint16_t console_buttons() const;

    std::vector<int> own_keys_;
    uint32_t ignored_ = 0, held_ = 0;
    uint16_t ignored_buttons_ = 0, buttons_ = 0;
    uint64_t repeats_at_ = 0;
};
