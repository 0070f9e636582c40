// The menu over the running game, for a player with a keyboard or a gamepad: full screen, discs,
// the way back to the launcher. Its lock is taken by every function; callbacks of the menu's items
// run under it. Events come from the emulation thread, drawing from the one that presents.
#pragma once

struct PsxMenuProvider;  // frontend/menus/menu_host.h

const PsxMenuProvider* brannic_ui_psx_menu_provider(void);

// The host could not do what the menu asked of a mod: the menu says why, and shows what holds.
// Emulation thread.
void brannic_ui_psx_menu_refuse(const char* reason);

// MENU_INPUT_... of frontend/menus/menu_model.h; MENU_INPUT_TOGGLE opens and closes the menu.
void brannic_ui_psx_menu_input(int input);
