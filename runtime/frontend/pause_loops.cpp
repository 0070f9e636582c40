#include "frontend/pause_loops.h"

#include <SDL3/SDL.h>

#include <utility>

#include "app/host_clock.h"
#include "app/shutdown.h"
#include "debug/hooks.h"
#include "frontend/frame_step.h"
#include "frontend/host_events.h"
#include "frontend/host_output.h"
#include "frontend/host_services.h"
#include "frontend/menus/fallback_menu.h"
#include "frontend/menus/menu_host.h"
#include "frontend/menus/osd.h"
#include "frontend/menus/savestate_menu.h"
#include "frontend/pad_shortcuts.h"
#include "frontend/picture/frame_picture.h"
#include "input/gamepad_ports.h"
#include "input/host_keymap.h"
#include "input/mouse_policy.h"
#include "input/pad_buttons.h"
#include "input/psx_keybinds.h"
#include "input/wheel_force.h"
#include "spu/audio_pump.h"
#include "state/rewind.h"

namespace {

constexpr uint32_t TURN_MS = 8, TURN_MS_HEADLESS = 1;

void release_mouse() {
    psx_local_mouse_begin(g_host_output.window, false);
    psx_local_mouse_reset();
}

bool handle_events(const PauseScreen& screen) {
    bool any = false;
    SDL_Event event;
    while (SDL_PollEvent(&event)) {
        any = true;
        const bool taken = psx_local_mouse_event(&event) || psx_host_input_sink_dispatch(&event) ||
                           handle_common_event(event);
        if (!taken && screen.handle_event) {
            screen.handle_event(event);
        }
    }
    return any;
}

// ---- Rewind ----

void rewind_event(const SDL_Event& event) {
    if (event.type == SDL_EVENT_KEY_DOWN && !event.key.repeat &&
        host_keymap_match_event(HOTKEY_REWIND, event.key.key, event.key.scancode, event.key.mod)) {
        psx_rewind_toggle();
    }
}

bool poll_rewind() {
    static float slide = 0;
    const float slide_before = std::exchange(slide, psx_rewind_slide());
    const uint16_t pad = held_console_buttons();
    const bool* keys = SDL_GetKeyboardState(nullptr);
    psx_rewind_nav_held(keys[SDL_SCANCODE_LEFT] || pad & BUTTON_LEFT,
                        keys[SDL_SCANCODE_RIGHT] || pad & BUTTON_RIGHT,
                        keys[SDL_SCANCODE_RETURN] || keys[SDL_SCANCODE_SPACE] || pad & BUTTON_CROSS,
                        keys[SDL_SCANCODE_ESCAPE] || keys[SDL_SCANCODE_BACKSPACE] ||
                            pad & (BUTTON_SELECT | BUTTON_R3 | BUTTON_CIRCLE),
                        SDL_GetTicks());
    return pad || slide != slide_before;
}

// ---- Pauses that somebody holds ----

bool poll_held_pause() {
    host_pause_service();
    return psx_host_ui_capture_active() || psx_host_overlay_has_draw();
}

}  // namespace

uint16_t held_console_buttons() {
    constexpr int pushed = 16000;  // of 32767
    const PlayerInput& player = g_players[0];
    if (player.kind == INPUT_KEYBOARD) {
        return uint16_t(~psx_keybinds_pad_word(SDL_GetKeyboardState(nullptr), 1));
    }
    if (!player.gamepad) {
        return 0;
    }
    uint16_t held = uint16_t(~controller_pad_buttons(player, held_back_pad_buttons()));
    const int x = SDL_GetGamepadAxis(player.gamepad, SDL_GAMEPAD_AXIS_LEFTX);
    held |= x > pushed ? BUTTON_RIGHT : x < -pushed ? BUTTON_LEFT : 0;
    return held;
}

void run_pause(const PauseScreen& screen) {
    const bool headless = g_host_output.headless;
    release_mouse();
    freeze_heartbeat_set_paused(1);
    for (PlayerInput& player : g_players) {
        psx_jogcon_haptic_stop(&player.haptic);
    }
    if (screen.stops_sound) {
        sdl_audio_hold(true);
    }
    // The picture is shown again only when something in it has changed: a pause costs nothing.
    bool changed = true;
    uint32_t messages = 0;
    while (screen.is_open()) {
        quit_if_signalled();
        debug_server_poll(0);
        changed = (!headless && handle_events(screen)) || changed;
        changed = (screen.poll && screen.poll()) || changed;
        changed = messages != host_osd_generation() || changed;
        if (!headless && changed) {
            messages = host_osd_generation();
            show_paused_picture();
        }
        changed = false;
        starvation_watchdog_heartbeat(1);
        psx_host_sleep_ms(headless ? TURN_MS_HEADLESS : TURN_MS);
    }
    if (screen.stops_sound) {
        sdl_audio_hold(false);
    }
    freeze_heartbeat_set_paused(0);
    release_mouse();
    arm_input_guard();
    frontend_was_interrupted();
}

void run_open_pauses() {
    static constexpr PauseScreen rewind = {.is_open = psx_rewind_is_open,
                                           .stops_sound = false,
                                           .handle_event = rewind_event,
                                           .poll = poll_rewind};
    static constexpr PauseScreen held = {.is_open = [] { return psx_host_pause_depth() > 0; },
                                         .stops_sound = true,
                                         .handle_event = nullptr,
                                         .poll = poll_held_pause};
    if (psx_runtime_menu_is_open()) {
        run_fallback_menu();
    }
    if (g_host_output.headless) {
        if (held.is_open()) {
            run_pause(held);
        }
        return;
    }
    if (savestate_menu_is_open()) {
        savestate_menu_run();
    }
    if (psx_rewind_is_open()) {
        run_pause(rewind);
    }
    if (held.is_open()) {
        run_pause(held);
    }
}
