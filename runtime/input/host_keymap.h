// The host's own hotkeys: the section KeyMap of config.ini. Emulation thread only.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

enum {
    HOTKEY_FULLSCREEN = 0,
    HOTKEY_TURBO,
    HOTKEY_VOLUME_UP,
    HOTKEY_VOLUME_DOWN,
    HOTKEY_DISPLAY_PERF,
    HOTKEY_REWIND,
    HOTKEY_SAVESTATE_MENU,
    HOTKEY_SCANLINES,
    HOTKEY_TURBO_TOGGLE,
    HOTKEY_CAPTURE_MARK,
    HOTKEY_OPEN_LAUNCHER
};

void host_keymap_load(const char* path);  // null: the built-in keys

// Whether a key event is bound to the hotkey, with exactly its Ctrl, Alt and Shift. A key that the
// player gave to a button of the pad is no hotkey.
bool host_keymap_match_event(int hotkey, uint32_t key, uint32_t scancode, uint16_t modifiers);

// Whether the hotkey is held. `keys` comes from psx_keybinds_host_keys.
bool host_keymap_down(int hotkey, const bool* keys, uint16_t modifiers);

// How the first binding reads; "" for none.
void host_keymap_label(int hotkey, char* text, size_t size);

// Of a value in config.ini what counts, as it stands there; "" when no key does.
std::string host_keymap_known_keys(std::string_view value);

// A key as config.ini spells it, with its Ctrl, Alt and Shift; "None" for key 0.
std::string host_keymap_text(uint32_t key, uint16_t modifiers);
