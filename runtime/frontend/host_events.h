// The window's events and the hotkeys, drained once a frame. Emulation thread only.
#pragma once

#include "support/c_linkage.h"

PSX_C_BEGIN

// For a moment after every pause: the game must not see the keys that ended it.
bool savestate_input_guard_active(void);

PSX_C_END
