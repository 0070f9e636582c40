// The one place where the disc is changed while the game runs. Emulation thread only.
#pragma once

#include "support/c_linkage.h"

PSX_C_BEGIN

void psx_disc_tray_reset_session(void);

// Called after a change to another disc, with its number from 1 and its image. Null removes it.
void psx_disc_tray_set_host_hook(void (*changed)(void* user, int disc, const char* image),
                                 void* user);

PSX_C_END
