// Steps of the host since the program started, one for each guest frame: what every recorder stamps
// its entries with. The frontend counts. Emulation thread only.
#pragma once

#include <stdint.h>

extern uint64_t s_frame_count;
