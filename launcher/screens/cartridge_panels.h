// What the dashboard shows for consoles that play cartridges: the verdict on the image, its save,
// and the cartridges in a controller's paks. Window thread.
#pragma once

#include "launcher/model.h"

void draw_rom_verdict(LauncherModel& m);
void draw_msu1_offer(LauncherModel& m);  // nothing unless one stands
void draw_save_row(LauncherModel& m);    // the battery save and the game's password
bool has_save_row(const LauncherModel& m);

// In the controller's panel, for a player with a pak port.
void pak_kind_picker(LauncherModel& m, int port, float width);
void draw_pak_card(LauncherModel& m, int port);
