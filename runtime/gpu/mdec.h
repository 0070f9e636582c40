// The movie decoder, as the memory bus sees it: the data port 0x1F801820 and the control port
// 0x1F801824, whole words only. Emulation thread only.
#pragma once

#include <stdint.h>

#include "support/c_linkage.h"

PSX_C_BEGIN

uint32_t mdec_read(uint32_t address);
void mdec_write(uint32_t address, uint32_t value);

PSX_C_END
