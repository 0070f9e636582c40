// What the controller's panel shares with the page of bindings. Window thread.
#pragma once

#include <span>
#include <string>
#include <string_view>

#include "launcher/gamepads.h"
#include "launcher/model.h"

// The gamepads that are plugged in, as the window loop has just found them.
extern std::span<const LauncherPadInfo> g_pads;

const LauncherPadInfo* connected_pad(std::string_view guid);  // null: not plugged in
// Whether the player's own gamepad is plugged in.
bool player_pad_connected(const LauncherModel& m, int player);
// What plays while it is not; empty where there is nothing to tell.
std::string stand_in_note(const LauncherModel& m, int player);
bool player_holds_pad(const LauncherModel& m, int player);  // their own or another

// Keys and buttons stand in files of their own; else in the settings.
bool has_binding_files(const LauncherModel& m);

// Whether one key presses something for each of the first two players, of whom this is one.
bool shares_keys(const LauncherModel& m, int player);

// Who else does something when one of these keys is pressed: the names of the chosen player's
// buttons and of hotkeys, with commas. Without those that ask: a row of the pad, a hotkey, or -1.
std::string others_on_key(const LauncherModel& m, std::string_view keys, int row, int hotkey);

// The list of devices that a player can use.
void source_combo(LauncherModel& m, int player, const char* id, float width);
