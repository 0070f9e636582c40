// Lowers and raises the internal resolution with the load. Emulation thread only.
#pragma once

#include "support/c_linkage.h"

PSX_C_BEGIN

// After the renderer and its scale are set, and after every change of them.
void dynres_setup(void);

void dynres_step(void);    // once a frame
void dynres_settle(void);  // the game was interrupted: the next moments say nothing about the load

PSX_C_END
