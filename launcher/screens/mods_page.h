// The mods page: a patch for the game's file, the features of the installed mods, and the packages
// that they come in. Window thread.
#pragma once

#include <string>

#include "launcher/model.h"
#include "launcher/screens/widgets.h"

void draw_mods_page(LauncherModel& m);

// ---- Shared by the two tabs ----

constexpr float MOD_ROW_HEIGHT = 48, MOD_SEARCH_WIDTH = 330;
float mod_list_width();

// A part of the page with a scroll bar of its own, down to the foot. Width 0: all that is left.
void mod_pane(const char* id, float width, const Contents& contents);

// First in the pane beside a list: a step to the right that meets nothing next to the row goes to
// the pane's first item, so that keys and gamepads reach what stands further up or down.
void mod_pane_takes_step();

// Rows far from what is seen need not be drawn. Keys and gamepads reach the ones next to it.
bool mod_row_near_view(ImVec2 at);

// A row of two lines that can be selected. True when it was clicked. `aside` is room that something
// else takes at the end of the first line.
bool mod_row(ImVec2 at, float width, std::string_view title, std::string_view below, bool selected,
             float aside = 0);

// A title of any length. What follows stands behind it, or below it where `behind` has no room.
void mod_title(std::string_view title, std::string_view behind);
