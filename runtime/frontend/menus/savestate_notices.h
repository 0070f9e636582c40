// What the frontend does when a state was saved or loaded: it tells the player, and after a load it
// starts its own clocks and pictures afresh. Operations: 0 save, 1 load. Emulation thread only.
#pragma once

#include "support/c_linkage.h"

PSX_C_BEGIN

void psx_frontend_on_savestate_notify(int operation, int slot, int ok);
void psx_frontend_on_savestate_refused(int operation, int slot, const char* reason);
void psx_frontend_on_savestate_loaded(void);

// The lighter form, after the determinism check went back to its snapshot.
void psx_frontend_on_rb_snap_loaded(void);

PSX_C_END
