#include "frontend/menus/savestate_menu.h"

#include <SDL3/SDL.h>

#include <cstdio>
#include <string_view>
#include <utility>

#include "frontend/host_events.h"
#include "frontend/menus/menu_input.h"
#include "frontend/menus/osd.h"
#include "frontend/pause_loops.h"
#include "input/console_pads.h"
#include "input/host_input.h"
#include "input/host_keymap.h"
#include "input/mouse_policy.h"
#include "input/pad_buttons.h"
#include "mods/netplay_profile.h"
#include "netplay/netplay.h"
#include "settings/settings.h"
#include "state/rewind.h"
#include "state/save_slots.h"

namespace {

struct Menu {
    bool open = false;
    int slot = 0;
    bool may_replace = false;         // the player has read that this slot is used
    bool opened_by_shortcut = false;  // this chord does nothing until it is let go
    bool shortcut_held = false;
    MenuInputReader reader{{SDL_SCANCODE_L, SDL_SCANCODE_S}};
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
    menu.may_replace = false;
    show();
}

void close() {
    menu.open = false;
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
    const bool used = savestate_slot_exists(menu.slot);
    char text[64];
    if (!save && !used) {
        std::snprintf(text, sizeof text, "Slot %d is empty", menu.slot + 1);
        host_osd_push(text, 1200);
        return;
    }
    if (save && used && !std::exchange(menu.may_replace, true)) {
        std::snprintf(text, sizeof text, "Slot %d is used: again saves over it", menu.slot + 1);
        host_osd_push(text, 4000);
        return;
    }
    if (request(save)) {
        menu.open = false;
        show();
    }
}

void key_down(const SDL_KeyboardEvent& key) {
    constexpr std::string_view SLOT_KEYS = "1234567890-=";
    const size_t slot = key.key < 0x80 ? SLOT_KEYS.find(char(key.key)) : SLOT_KEYS.npos;
    if (slot != SLOT_KEYS.npos) {
        select(int(slot));
        return;
    }
    if (host_keymap_match_event(HOTKEY_SAVESTATE_MENU, key.key, key.scancode, key.mod)) {
        close();
        return;
    }
    const bool loads = key.scancode == SDL_SCANCODE_L, saves = key.scancode == SDL_SCANCODE_S;
    if (loads || saves) {
        submit(saves);
    }
}

void handle_event(const SDL_Event& event) {
    if (event.type == SDL_EVENT_KEY_DOWN && !event.key.repeat && menu.open) {
        key_down(event.key);
    }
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
    const MenuInputs inputs = menu.reader.read(SDL_GetTicks());
    if (!menu.open) {
        return true;  // closed by a key
    }
    if (inputs.pressed >> MENU_INPUT_CONFIRM & 1) {
        submit(g_host_input.modifiers & SDL_KMOD_SHIFT);
    } else if (inputs.buttons & BUTTON_SQUARE) {
        submit(true);
    } else if (shortcut_closes() || inputs.pressed >> MENU_INPUT_BACK & 1) {
        close();
    }
    if (!menu.open) {
        return true;
    }
    const bool forth = inputs.asks(MENU_INPUT_RIGHT) || inputs.asks(MENU_INPUT_DOWN);
    const bool back = inputs.asks(MENU_INPUT_LEFT) || inputs.asks(MENU_INPUT_UP);
    if (forth || back) {
        select(menu.slot + (forth ? 1 : -1));
    }
    return inputs.pressed || inputs.repeated || inputs.buttons;
}

}  // namespace

void savestate_menu_toggle(uint32_t) {
    psx_local_mouse_reset();
    if (psx_rewind_is_open()) {
        return;
    }
    if (menu.open) {
        close();
        return;
    }
    menu.open = true;
    menu.may_replace = false;
    menu.opened_by_shortcut = true;
    show();
}

bool savestate_menu_is_open() {
    return menu.open;
}

void savestate_menu_run() {
    menu.reader.ignore_held();
    run_pause({.is_open = savestate_menu_is_open,
               .stops_sound = false,
               .handle_event = handle_event,
               .poll = poll});
}
