// Starts the program again in its own place.
#pragma once

#include "support/c_linkage.h"

PSX_C_BEGIN

// Replaces the running program by itself with these arguments. Returns only when that failed, with
// errno set.
void psx_relaunch_self(int argc, char** argv);

PSX_C_END
