// Lets render passes draw the world as it is between two frames, without knowing the game: while a
// frame is drawn, every projection of the GTE is written down with the matrix that it used. Where
// the frame before had the same vertex under the same code, a pass that runs that code again gets a
// matrix between the two. For games that set their matrices anew for each thing; where plugins know
// the game's own numbers, enhance/motion_sets.h is cheaper. Emulation thread only.
#pragma once

#include <stdint.h>

#include "guest/cpu_state.h"

typedef struct PSXProjectionSet PSXProjectionSet;

typedef struct PSXProjectionStats {
    uint32_t captured, blendable, changed, unmatched, rejected, overflowed;
    uint32_t blended;  // in the last pass
} PSXProjectionStats;

PSXProjectionSet* psx_projection_create(
    unsigned capacity);  // projections of a frame; null: refused
void psx_projection_destroy(PSXProjectionSet* set);
void psx_projection_invalidate(PSXProjectionSet* set);  // after a cut
void psx_projection_reset_session(void);                // all of them; also after a state load

// Around the game's own drawing. `frames` have passed since the last time (1 to 8); what moved
// farther than `tolerance` in each of them is no motion.
void psx_projection_capture_begin(PSXProjectionSet* set);
void psx_projection_capture_end(PSXProjectionSet* set, unsigned frames, double tolerance);

// Inside a pass, around the same code: 0 is the frame before, 65536 this one.
void psx_projection_replay_begin(PSXProjectionSet* set, unsigned phase);
void psx_projection_replay_end(PSXProjectionSet* set);

void psx_projection_stats(const PSXProjectionSet* set, PSXProjectionStats* stats);

// The GTE calls this before every projection; null while nothing is captured or replayed. 1: it
// wrote another rotation and translation into control registers 0 to 7, for this command alone.
extern int (*g_psx_projection_command)(CPUState* cpu, uint32_t command);
