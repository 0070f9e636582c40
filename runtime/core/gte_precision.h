// What the GTE keeps beside its registers for precise geometry: sub-pixel positions by screen
// point, and exact back-face signs. Off in this program yet. Emulation thread only.
#pragma once

#include <stdint.h>

#include "support/c_linkage.h"

PSX_C_BEGIN

extern int g_gte_geometry_correction;  // the switch; the GTE tests it at each projection

void gte_geometry_correction_set(int on);

// Everything recorded so far is stale: after a state load.
void gte_precision_timeline_invalidate(void);

PSX_C_END
