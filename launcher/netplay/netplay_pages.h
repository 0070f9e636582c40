// The netplay pages of the launcher: how to play, sign-in, the lobbies with the players online, and
// the inside of a room. Without a host that offers netplay no button leads here, and they are
// empty. Window thread.
#pragma once

#include "launcher/model.h"

void draw_netplay_mode(LauncherModel& m);
void draw_netplay_sign_in(LauncherModel& m);
void draw_lobby_browser(LauncherModel& m);
void draw_lobby(LauncherModel& m);

// What stands at the foot of the lobbies and of a room, from here to the right edge.
void draw_browser_footer(LauncherModel& m);
void draw_lobby_footer(LauncherModel& m);

// The mods of the room in a few words, for its header.
std::string lobby_mod_summary(const LauncherModel& m);

void draw_netplay_dialogs(LauncherModel& m);
void draw_host_dialog(LauncherModel& m);
