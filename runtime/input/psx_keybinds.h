// Which keys press which console buttons: keybinds.ini. Players count from 1 to 5. `keys` is what
// SDL_GetKeyboardState gives. Emulation thread only.
#pragma once

#include <cstdint>

#include "support/c_linkage.h"

enum { HOST_KEYS = 512 };

PSX_C_BEGIN

void psx_keybinds_init(const char* program);  // reads the file beside the program
void psx_keybinds_clear_session_players(void);

uint16_t psx_keybinds_pad_word(const bool* keys, int player);  // active low

// The keys without those that a mod has taken for itself.
void psx_keybinds_host_keys(const bool* keys, bool free_keys[HOST_KEYS]);

PSX_C_END
