// Which gamepad buttons and axes press which console buttons: input.ini. Emulation thread only.
#pragma once

#include "support/c_linkage.h"

PSX_C_BEGIN

// Reads input.ini and keybinds.ini beside the program, and writes them where they are missing. Also
// after they were changed.
void load_input_config(const char* program);

void psx_input_set_deadzone(int deadzone);  // 0 to 32767, for ports without one of their own

PSX_C_END
