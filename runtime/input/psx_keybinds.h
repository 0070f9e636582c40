// Which keys and mouse buttons press which console buttons: keybinds.ini. Five players have 24
// actions each, with two keys for every action. Players count from 1, actions from 0. `keys` is
// what SDL_GetKeyboardState gives. Emulation thread only; the launcher uses the same bindings
// before the game.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

enum { HOST_KEYS = 512, KEYBIND_PLAYERS = 5, KEYBIND_ACTIONS = 24 };

// Codes of keys: 0 is none, 1 to 511 are SDL's scancodes, then the mouse buttons from the left one.
enum { MOUSE_KEY_FIRST = 513, MOUSE_KEY_LAST = 517 };

// ---- The file ----

// Reads keybinds.ini in the folder, or beside the file, that `path` names, and writes it where it
// is missing. One that cannot be read is left alone, and the default keys hold.
void psx_keybinds_init(const char* path);

// Writes what changed since the file was read or written; everything else in it stays as it is.
// False when it cannot be written.
bool psx_keybinds_save(void);

// ---- Bindings. They change in memory; psx_keybinds_save keeps them ----

const char* psx_keybinds_button_name(int action);   // as in the file; "?" for none
const char* psx_keybinds_button_label(int action);  // as players read it
int psx_keybinds_action_of(uint16_t pad_bit);       // of a button; -1: no such button
int psx_keybinds_get_button(int player, int action);
int psx_keybinds_get_button_alt(int player, int action);  // the second key

// Takes the key away from the player's other actions.
void psx_keybinds_set_button(int player, int action, int code);
void psx_keybinds_set_button_alt(int player, int action, int code);

// Lets other actions keep the same key, as directions and sticks do by default. `slot` is 0 or 1.
// The left stick goes on sharing its keys with the cross.
void psx_keybinds_assign(int player, int action, int slot, int code);

void psx_keybinds_reset_player(int player);

// Whether somebody gave a player other keys than player 1's and those that all have at first.
int psx_keybinds_are_own(int player);

// Who gave a key, without Ctrl and Alt, to a button or stick of the first two players.
enum { KEY_IS_FREE = 0, KEY_BY_DEFAULT, KEY_BY_CHOICE };
int psx_keybinds_key_owner(int code);

// ---- For one session ----

// Keys that a mod puts in place of the player's own. 1, or 0 for a bad player.
int psx_keybinds_set_session_player(int player, const int codes[KEYBIND_ACTIONS]);

// Keeps a key away from the player until it was released once.
void psx_keybinds_suppress_control(int player, int code);
void psx_keybinds_release_control(int player, int code);
int psx_keybinds_control_suppressed(int player, int code);

// ---- What is held ----

uint16_t psx_keybinds_pad_word(const bool* keys, int player);  // active low

// Moves the bytes of the directions that are held: left X and Y, right X and Y.
void psx_keybinds_sticks(const bool* keys, int player, uint8_t sticks[4]);

int psx_keybinds_dpad_active(const bool* keys, int player);

// The keys without those that press something for a player.
void psx_keybinds_keys_besides(const bool* keys, int player, bool others[HOST_KEYS]);

// The keys without those that are kept away from player 1.
void psx_keybinds_host_keys(const bool* keys, bool free_keys[HOST_KEYS]);

// A code as files spell it, and back; 0 is "None", and so is every unknown name.
std::string key_name(int code);
std::string key_on_keyboard(int code);  // as the player's keyboard calls it
int key_from_name(std::string_view name);
std::string unknown_key(std::string_view name);  // for the player: no key has it, and which is near
