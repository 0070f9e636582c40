// The host's own controls (rewind, saved states, faster time): their table of keys and gamepad
// buttons, on the page of bindings and on the one of assist tools. Window thread.
#pragma once

#include <string>

#include "launcher/model.h"

// How a gamepad shortcut reads: a button, an axis, or several buttons together.
std::string settings_pad_label(int code);

// Heading, table and hints.
void draw_assist_bindings(LauncherModel& m, const char* table);
