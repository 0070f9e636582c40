#include "frontend/menus/menu_input.h"

#include <SDL3/SDL.h>

#include "frontend/pad_shortcuts.h"
#include "input/console_pads.h"
#include "input/gamepad_ports.h"
#include "input/host_input.h"
#include "input/pad_buttons.h"
#include "input/psx_keybinds.h"

namespace {

constexpr uint64_t REPEAT_MS = 160;

constexpr uint32_t bit(int input) {
    return 1u << input;
}
constexpr uint32_t DIRECTIONS =
    bit(MENU_INPUT_UP) | bit(MENU_INPUT_DOWN) | bit(MENU_INPUT_LEFT) | bit(MENU_INPUT_RIGHT);

struct KeyInput {
    SDL_Scancode key;
    int input;
};
constexpr KeyInput KEYS[] = {
    {SDL_SCANCODE_ESCAPE, MENU_INPUT_BACK},    {SDL_SCANCODE_BACKSPACE, MENU_INPUT_BACK},
    {SDL_SCANCODE_RETURN, MENU_INPUT_CONFIRM}, {SDL_SCANCODE_SPACE, MENU_INPUT_CONFIRM},
    {SDL_SCANCODE_UP, MENU_INPUT_UP},          {SDL_SCANCODE_DOWN, MENU_INPUT_DOWN},
    {SDL_SCANCODE_LEFT, MENU_INPUT_LEFT},      {SDL_SCANCODE_RIGHT, MENU_INPUT_RIGHT}};

struct PadInput {
    uint16_t console_button;
    int input;
};
constexpr PadInput PAD[] = {{BUTTON_CIRCLE, MENU_INPUT_BACK}, {BUTTON_CROSS, MENU_INPUT_CONFIRM},
                            {BUTTON_UP, MENU_INPUT_UP},       {BUTTON_DOWN, MENU_INPUT_DOWN},
                            {BUTTON_LEFT, MENU_INPUT_LEFT},   {BUTTON_RIGHT, MENU_INPUT_RIGHT}};

// A set bit is pressed, unlike in the game's own words.
uint16_t console_buttons() {
    const PlayerInput& player = g_players[0];
    return uint16_t(~(player.kind == INPUT_KEYBOARD
                          ? psx_keybinds_pad_word(g_host_input.held.data(), 1)
                          : controller_pad_buttons(player, held_back_pad_buttons())));
}

uint32_t held_inputs(uint16_t buttons) {
    constexpr int PUSHED = 16000;  // of 32767
    uint32_t held = 0;
    for (const PadInput& entry : PAD) {
        held |= buttons & entry.console_button ? bit(entry.input) : 0;
    }
    const auto& axes = gamepad_state(g_players[0].gamepad).axes;
    const int x = axes[SDL_GAMEPAD_AXIS_LEFTX], y = axes[SDL_GAMEPAD_AXIS_LEFTY];
    held |= x > PUSHED ? bit(MENU_INPUT_RIGHT) : x < -PUSHED ? bit(MENU_INPUT_LEFT) : 0;
    held |= y > PUSHED ? bit(MENU_INPUT_DOWN) : y < -PUSHED ? bit(MENU_INPUT_UP) : 0;
    for (const KeyInput& entry : KEYS) {
        held |= g_host_input.held[entry.key] ? bit(entry.input) : 0;
    }
    return held;
}

}  // namespace

void MenuInputReader::ignore_held() {
    ignored_buttons_ = console_buttons();
    ignored_ = held_inputs(ignored_buttons_);
    held_ = 0;
    buttons_ = 0;
}

MenuInputs MenuInputReader::read(uint64_t now_ms) {
    const uint16_t all_buttons = console_buttons();
    ignored_buttons_ &= all_buttons;
    const uint16_t buttons = all_buttons & ~ignored_buttons_;
    const uint32_t all = held_inputs(all_buttons);
    ignored_ &= all;
    const uint32_t held = all & ~ignored_;

    MenuInputs inputs = {.held = held, .pressed = held & ~held_};
    inputs.buttons = buttons & ~buttons_;
    if (inputs.pressed & DIRECTIONS) {
        repeats_at_ = now_ms + REPEAT_MS;
    } else if (held & DIRECTIONS && now_ms >= repeats_at_) {
        inputs.repeated = held & DIRECTIONS;
        repeats_at_ = now_ms + REPEAT_MS;
    }
    held_ = held;
    buttons_ = buttons;
    return inputs;
}
