// Layouts of other consoles' pads, for their profiles in input.ini (input/pad_profiles.h).
#pragma once

#include <string_view>

#include "input/pad_profiles.h"

extern const PadLayout SNES_PAD_LAYOUT;
extern const PadLayout N64_PAD_LAYOUT;

// The layout's row for a row of the bindings page; -1 when there is none.
int snes_row_of_page(int row);

// What an older file called a button, in SDL's words; null for an unknown one.
const char* snes_legacy_source(std::string_view name);
