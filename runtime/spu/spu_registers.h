// The sound processor's registers (0x1F801C00 to 0x1F801FFF), halfwords. Every access brings the
// sound up to the present guest cycle first. Emulation thread only.
#pragma once

#include <stdint.h>

#include "support/c_linkage.h"

PSX_C_BEGIN

uint16_t spu_read(uint32_t address);
void spu_write(uint32_t address, uint16_t value);

uint16_t spu_ctrl_read(void);  // bit 6: the SPU interrupt is enabled

PSX_C_END
