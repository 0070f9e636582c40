// A second, finer mix that replaces the console's once it has proved to sound the same. Emulation
// thread only.
#pragma once

#include "support/c_linkage.h"

PSX_C_BEGIN

// The player's setting, before spu_init. PSX_AUDIO_SHADOW goes before it.
void spu_shadow_set_enabled(int on);

PSX_C_END
