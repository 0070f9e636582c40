// Replaces the game's own text while it runs, from translation files. Off unless there are files
// for the chosen language. Emulation thread only.
#pragma once

#include <stdint.h>

#include "frontend/hooks.h"

// Reads the files in `folder`/translations. PSX_LANG goes before `language`.
void text_xlate_init(const char* folder, const char* language);
void text_xlate_set_language(const char* language);

// What the debug server asks for ("stats", ...), as a JSON value; returns its length.
int text_xlate_debug_json(const char* what, char* text, int size);
