#include "debug/test_events.h"

#include <SDL3/SDL.h>

#include <cstdio>
#include <utility>

#include "frontend/host_output.h"
#include "input/gamepad_ports.h"
#include "input/host_input.h"

namespace {

SDL_WindowID window_id() {
    return g_host_output.window ? SDL_GetWindowID(g_host_output.window) : 0;
}

}  // namespace

int psx_debug_push_host_key(const char* name, int down) {
    const SDL_Scancode scancode = SDL_GetScancodeFromName(name ? name : "");
    if (scancode == SDL_SCANCODE_UNKNOWN) {
        return 0;
    }
    SDL_Event event = {};
    event.type = down ? SDL_EVENT_KEY_DOWN : SDL_EVENT_KEY_UP;
    event.key.windowID = window_id();
    event.key.scancode = scancode;
    event.key.key = SDL_GetKeyFromScancode(scancode, SDL_KMOD_NONE, true);
    event.key.mod = g_host_input.modifiers;
    event.key.down = down != 0;
    if (!SDL_PushEvent(&event)) {
        return 0;
    }
    host_input_hold_key(scancode, down != 0);
    return 1;
}

int psx_debug_push_host_button(const char* name, int down) {
    const SDL_GamepadButton button = SDL_GetGamepadButtonFromString(name);
    if (button < 0) {
        return 0;
    }
    if (!g_players[0].gamepad) {
        host_input_hold_button(button, false);  // the next gamepad starts with nothing held
        return 0;
    }
    SDL_Event event = {};
    event.type = down ? SDL_EVENT_GAMEPAD_BUTTON_DOWN : SDL_EVENT_GAMEPAD_BUTTON_UP;
    event.gbutton.which = SDL_JoystickID(g_players[0].instance);
    event.gbutton.button = uint8_t(button);
    event.gbutton.down = down != 0;
    if (!SDL_PushEvent(&event)) {
        return 0;
    }
    host_input_hold_button(button, down != 0);
    return 1;
}

int psx_debug_plug_host_gamepad(int plugged, uint32_t held) {
    constexpr uint16_t BUTTONS = 16;
    static SDL_JoystickID pad = 0;
    if (!plugged) {
        return pad && SDL_DetachVirtualJoystick(std::exchange(pad, 0));
    }
    if (!pad) {
        SDL_VirtualJoystickDesc description = {};
        description.version = sizeof description;
        description.type = SDL_JOYSTICK_TYPE_GAMEPAD;
        description.naxes = SDL_GAMEPAD_AXIS_COUNT;
        description.nbuttons = BUTTONS;
        description.name = "Gamepad of the debug server";
        pad = SDL_AttachVirtualJoystick(&description);
    }
    // Nobody has it open before the game has seen it.
    if (SDL_Gamepad* gamepad = SDL_GetGamepadFromID(pad)) {
        for (int button = 0; button < BUTTONS; button++) {
            SDL_SetJoystickVirtualButton(SDL_GetGamepadJoystick(gamepad), button,
                                         held >> button & 1);
        }
    }
    return pad != 0;
}

int psx_debug_push_host_mouse(int wheel, float x, float y) {
    SDL_Event event = {};
    event.type = SDL_EVENT_MOUSE_MOTION;
    event.motion.windowID = window_id();
    event.motion.x = x;
    event.motion.y = y;
    if (!SDL_PushEvent(&event)) {
        return 0;
    }
    event = {};
    if (wheel != 0) {
        event.type = SDL_EVENT_MOUSE_WHEEL;
        event.wheel.windowID = window_id();
        event.wheel.y = float(wheel);
        event.wheel.mouse_x = x;
        event.wheel.mouse_y = y;
        return SDL_PushEvent(&event);
    }
    for (const bool down : {true, false}) {
        event.type = down ? SDL_EVENT_MOUSE_BUTTON_DOWN : SDL_EVENT_MOUSE_BUTTON_UP;
        event.button.windowID = window_id();
        event.button.button = SDL_BUTTON_LEFT;
        event.button.down = down;
        event.button.clicks = 1;
        event.button.x = x;
        event.button.y = y;
        if (!SDL_PushEvent(&event)) {
            return 0;
        }
    }
    return 1;
}

int psx_debug_toggle_key(char, char* text, size_t size) {
    if (text && size > 0) {
        std::snprintf(text, size, "unavailable (debug tools not built)");
    }
    return 0;
}
