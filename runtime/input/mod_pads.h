// Pads that a mod plays itself, and mods that change what a pad says. Emulation thread only.
#pragma once

#include "support/c_linkage.h"

PSX_C_BEGIN

// Both at every session start: no mod has a hand on the pads.
void mod_controller_source_reset(void);
void mod_pad_transform_reset(void);

void mod_controller_source_begin_frame(void);

PSX_C_END
