#include "frontend/savestate_notices.h"

// The frontend keeps nothing yet that a load could make stale.

void psx_frontend_on_savestate_notify(int, int, int) {}
void psx_frontend_on_savestate_refused(int, int, const char*) {}
void psx_frontend_on_savestate_loaded() {}
void psx_frontend_on_rb_snap_loaded() {}
