// A small menu for changing discs, for games on several discs where no other in-game menu is there.
// Emulation thread only.
#pragma once

#include <cstdint>

struct BrannicRuntimeUi;

void psx_runtime_menu_init(void);  // once the disc set is known
void psx_runtime_menu_set_fallback_enabled(int on);

int psx_runtime_menu_open(void);  // 0 when there is no such menu now
void psx_runtime_menu_close(void);
int psx_runtime_menu_is_open(void);

// MENU_INPUT_... of frontend/menus/menu_model.h. Returns the input.
int psx_runtime_menu_input(int input, int repeat);

// The disc that is chosen in the menu, and putting it in. 0 when that is refused.
int psx_runtime_menu_selected_disc(void);
int psx_runtime_menu_select_disc(int disc);
int psx_runtime_menu_insert(void);

BrannicRuntimeUi* psx_runtime_menu_model(void);  // null for games on one disc

// The menu's picture while it is open: 0xAARRGGBB, valid until the next call. False, and no
// picture, when it is closed.
bool psx_runtime_menu_overlay_image(const uint32_t** pixels, int* width, int* height);

// The same of whichever menu is open, this one or that of the save slots.
bool psx_host_menu_overlay_image(const uint32_t** pixels, int* width, int* height);

void run_fallback_menu();  // returns when it is closed
