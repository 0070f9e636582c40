#include "frontend/disc_tray.h"

// Discs cannot be changed yet.

void psx_disc_tray_reset_session() {}
void psx_disc_tray_set_host_hook(void (*)(void*, int, const char*), void*) {}
