// A second, finer mix that replaces the console's once it has proved to sound the same. Emulation
// thread only.
#pragma once

#include <stdint.h>

#include "support/c_linkage.h"

PSX_C_BEGIN

// The player's setting, before spu_init. PSX_AUDIO_SHADOW goes before it.
void spu_shadow_set_enabled(int on);

void spu_shadow_reset(void);  // spu_init calls it

// The mixer shows every block; it may come back changed.
void spu_shadow_process(int16_t* frames, uint32_t count);

PSX_C_END
