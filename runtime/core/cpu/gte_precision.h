// What the GTE keeps beside its registers for precise geometry: sub-pixel positions by screen
// point, and exact back-face signs. Off in this program yet. Emulation thread only.
#pragma once

#include <stdint.h>

#include "core/cpu/pgxp.h"
#include "core/time/fast_path_gates.h"
#include "support/c_linkage.h"

PSX_C_BEGIN

void gte_geometry_correction_set(int on);

// Everything recorded so far is stale: after a state load.
void gte_precision_timeline_invalidate(void);

// After an SWC2: a stored screen point (registers 12 to 15) takes its exact position along.
static inline void gte_precision_store_word(uint32_t address, uint32_t reg) {
    if (PSX_UNLIKELY(g_pgxp_active) && reg >= 12 && reg <= 15 && !g_ls_replay_active) {
        pgxp_store_gte_reg(address, reg);
    }
}

PSX_C_END
