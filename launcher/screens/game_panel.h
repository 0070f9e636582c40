// What the game's panel shares with the first-run setup. Window thread.
#pragma once

#include "launcher/model.h"

// What the check says about the chosen disc, and which disc of a set is played.
void draw_verdict_block(LauncherModel& m);

// When the window closes: the textures of the covers.
void free_cover_gallery();
