#include "frontend/menus/savestate_menu.h"

#include <SDL3/SDL.h>

#include <cstdio>
#include <string_view>

#include "frontend/host_events.h"
#include "frontend/menus/osd.h"
#include "frontend/pause_loops.h"
#include "input/host_keymap.h"
#include "input/mouse_policy.h"
#include "input/pad_buttons.h"
#include "mods/netplay_profile.h"
#include "netplay/netplay.h"
#include "settings/settings.h"
#include "state/rewind.h"
#include "state/save_slots.h"

namespace {

constexpr uint64_t REPEAT_MS = 160;

struct Menu {
    bool open = false;
    int slot = 0;
    uint32_t opened_by = 0;           // this key does nothing until it is let go
    bool opened_by_shortcut = false;  // ... and neither does this chord
    int step = 0;                     // asked for by a key that may be up again
    int direction = 0;                // held, with the time of the last step
    uint64_t stepped_at = 0;
    uint16_t held = 0;  // console buttons in the last turn
    bool shortcut_held = false;
} menu;

bool is_blocked() {
    return savestate_title_blocked() || !psx_mod_netplay_savestates_supported();
}

const char* why_unavailable() {
    return is_blocked() ? "SAVE STATES ARE UNAVAILABLE IN THIS GAME MODE"
           : psx_netplay_active() && !psx_netplay_is_host()
               ? "ONLY THE NETPLAY HOST CAN SAVE OR LOAD"
               : "";
}

void show() {
    psx_savestate_menu_set_unavailable(why_unavailable());
    psx_savestate_menu_set_state(menu.open, menu.slot);
}

void select(int slot) {
    menu.slot = (slot + SAVE_SLOTS) % SAVE_SLOTS;
    show();
}

void close() {
    menu.open = false;
    menu.step = 0;
    show();
    host_osd_push("Save states closed", 800);
}

bool request(bool save) {
    if (psx_netplay_active()) {
        if (!psx_netplay_is_host()) {
            host_osd_push("Save states are host-only in netplay", 1500);
            return false;
        }
        return save ? psx_netplay_request_save(menu.slot) : psx_netplay_request_load(menu.slot);
    }
    return save ? savestate_request_save(menu.slot) : savestate_request_load(menu.slot);
}

void submit(bool save) {
    if (is_blocked()) {
        host_osd_push("Save states are unavailable in this game mode", 1800);
        return;
    }
    if (!save && !savestate_slot_exists(menu.slot)) {
        char text[40];
        std::snprintf(text, sizeof text, "Slot %d is empty", menu.slot + 1);
        host_osd_push(text, 1200);
        return;
    }
    if (request(save)) {
        menu.open = false;
        show();
    }
}

void key_down(const SDL_KeyboardEvent& key) {
    constexpr std::string_view slot_keys = "1234567890-=";
    const size_t slot = key.key < 0x80 ? slot_keys.find(char(key.key)) : slot_keys.npos;
    if (slot != slot_keys.npos) {
        select(int(slot));
        return;
    }
    if (host_keymap_match_event(HOTKEY_SAVESTATE_MENU, key.key, key.scancode, key.mod)) {
        close();
        return;
    }
    switch (key.scancode) {
        case SDL_SCANCODE_ESCAPE:
        case SDL_SCANCODE_BACKSPACE:
            close();
            break;
        case SDL_SCANCODE_LEFT:
        case SDL_SCANCODE_UP:
            menu.step = -1;
            break;
        case SDL_SCANCODE_RIGHT:
        case SDL_SCANCODE_DOWN:
            menu.step = 1;
            break;
        case SDL_SCANCODE_RETURN:
        case SDL_SCANCODE_SPACE:
            submit(key.mod & SDL_KMOD_SHIFT);
            break;
        case SDL_SCANCODE_L:
            submit(false);
            break;
        case SDL_SCANCODE_S:
            submit(true);
            break;
        default:
            break;
    }
}

void handle_event(const SDL_Event& event) {
    if (event.type == SDL_EVENT_KEY_UP && event.key.key == menu.opened_by) {
        menu.opened_by = 0;
    } else if (event.type == SDL_EVENT_KEY_DOWN && !event.key.repeat &&
               event.key.key != menu.opened_by && menu.open) {
        key_down(event.key);
    }
}

// -1, 0 or 1: what keys, pad and stick ask for now.
int wanted_direction(uint16_t held) {
    const bool* keys = SDL_GetKeyboardState(nullptr);
    const int step = menu.step;
    menu.step = 0;
    if (step > 0 || keys[SDL_SCANCODE_RIGHT] || keys[SDL_SCANCODE_DOWN] ||
        held & (BUTTON_RIGHT | BUTTON_DOWN)) {
        return 1;
    }
    return step < 0 || keys[SDL_SCANCODE_LEFT] || keys[SDL_SCANCODE_UP] ||
                   held & (BUTTON_LEFT | BUTTON_UP)
               ? -1
               : 0;
}

bool shortcut_closes() {
    const bool held =
        hotkey_shortcut_down(SHORTCUT_SAVESTATE_MENU, g_settings.hotkeys.save_state_menu_pad);
    const bool pressed = held && !menu.shortcut_held && !menu.opened_by_shortcut;
    menu.shortcut_held = held;
    menu.opened_by_shortcut = menu.opened_by_shortcut && held;
    return pressed;
}

bool poll() {
    if (!menu.open) {
        return true;  // by a key, which may be a button of the pad too
    }
    const uint16_t held = held_console_buttons();
    const uint16_t pressed = held & uint16_t(~menu.held);
    menu.held = held;
    if (pressed & BUTTON_CROSS) {
        submit(false);
    } else if (pressed & BUTTON_SQUARE) {
        submit(true);
    } else if (shortcut_closes() || pressed & BUTTON_CIRCLE) {
        close();
    }
    if (!menu.open) {
        return true;
    }
    const int direction = wanted_direction(held);
    const uint64_t now = SDL_GetTicks();
    const bool steps =
        direction && (direction != menu.direction || now - menu.stepped_at >= REPEAT_MS);
    menu.direction = direction;
    if (steps) {
        menu.stepped_at = now;
        select(menu.slot + direction);
    }
    return steps || pressed;
}

}  // namespace

void savestate_menu_toggle(uint32_t key) {
    psx_local_mouse_reset();
    if (psx_rewind_is_open()) {
        return;
    }
    if (menu.open) {
        close();
        return;
    }
    menu.open = true;
    menu.opened_by = key;
    menu.opened_by_shortcut = true;
    show();
}

bool savestate_menu_is_open() {
    return menu.open;
}

void savestate_menu_run() {
    menu.held = held_console_buttons();  // what is down already has opened the menu
    run_pause({.is_open = savestate_menu_is_open,
               .stops_sound = false,
               .handle_event = handle_event,
               .poll = poll});
}
