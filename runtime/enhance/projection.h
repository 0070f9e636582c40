// Projections that plugins capture from the game and replay between frames. The GTE asks the hook
// before every projection. Emulation thread only.
#pragma once

#include <stdint.h>

#include "guest/cpu_state.h"
#include "support/c_linkage.h"

PSX_C_BEGIN

// Null while nothing is captured or replayed; set together with GTE_WATCH_REPLAY
// (core/cpu/gte_watch.h). Returns 1 when it wrote another rotation and
// translation into control registers 0 to 7.
extern int (*g_psx_projection_command)(CPUState* cpu, uint32_t command);

void psx_projection_reset_session(void);  // forgets what was captured; also after a state load

PSX_C_END
