// Starts the program again in its own place, and writes arguments as one line for systems that hand
// them over so.
#pragma once

#include <cstddef>

#include "support/c_linkage.h"

PSX_C_BEGIN

// Replaces the running program by itself with these arguments. Returns only when that failed, with
// errno set.
void psx_relaunch_self(int argc, char** argv);

// One argument, in quotes where it needs them, so that Windows programs read it back as it is.
// Returns the length of the whole; a null `text` only measures.
size_t psx_win_cmdline_quote(const char* argument, char* text, size_t size);

// All of them, with blanks between. The caller frees it; null without memory.
char* psx_win_cmdline_join(int argc, const char* const* argv);

PSX_C_END
