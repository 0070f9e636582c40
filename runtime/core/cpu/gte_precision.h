// What the GTE keeps beside its registers for precise geometry: sub-pixel positions by screen
// point, and exact back-face signs. Emulation thread only.
#pragma once

#include <stdint.h>

#include "core/cpu/pgxp.h"
#include "core/time/fast_path_gates.h"
#include "support/c_linkage.h"

PSX_C_BEGIN

void gte_geometry_correction_set(int on);  // counts anew
int gte_geometry_correction_enabled(void);
void gte_record_places(int on);  // while anybody looks vertices up
void gte_follow_culling(void);   // after a change of who wants exact signs

// Where the vertex was before it became this screen point. 0: none was there, or several were.
// Depth 0: not known.
int gte_geometry_correction_lookup(uint32_t point, int32_t* x_q16, int32_t* y_q16, uint16_t* depth);
int gte_geometry_correction_probe(uint32_t point, int32_t* x_q16, int32_t* y_q16,
                                  uint16_t* depth);  // uncounted
typedef struct GteCorrectionStats {
    uint32_t lookups, hits;
    uint32_t stale, conflicts;  // why others failed: nobody was there lately, or several were
} GteCorrectionStats;
GteCorrectionStats gte_geometry_correction_stats(void);

void gte_precision_tracking_set(int on);

// Around guest code that runs a second time for comparison: its commands compute, but leave no
// trace here. Begin returns 0 when that is so already; the caller then ends nothing.
extern int g_gte_replaying;
int gte_replay_side_effects_begin(void);
void gte_replay_side_effects_end(void);

// The exact sign behind the newest NCLIP, or the one before it, when corners of its triangle were
// cut off at the edge of what the GPU can address. 0: they were not, or MAC0 came from another one.
// For wide pictures, whose margins show such triangles.
int gte_nclip_native_wide_sign(int32_t mac0, int* sign);
int gte_nclip_native_wide_previous_sign(int32_t mac0, int* sign);

// The sign of MAC0, or the exact one where MAC0 comes from the newest NCLIP and that is known.
// `site` is the instruction that asks, for statistics.
int gte_nclip_exact_sign(int32_t mac0, uint32_t site);
void gte_nclip_exact_set_enabled(int on);  // off: always that of MAC0
int gte_nclip_exact_enabled(void);

// Whether the newest NCLIP gave this MAC0, 0, for a triangle that faces the player.
int gte_nclip_zero_positive(int32_t mac0, uint32_t site);

// How often exact signs were known, and what they changed: in all, by the function that ran NCLIP
// (the last store tells which), and by the site that asked. What both counters count depends on it:
// for functions other signs, and corners at the edge of what the GPU can address; for sites exact
// signs that made a difference, and questions without one.
typedef struct GteClipCount {
    uint32_t key, calls;
    uint32_t counts[2];
    uint32_t last_frame;
} GteClipCount;
typedef struct GteClipStats {
    uint64_t exact, missing, disagreements;
} GteClipStats;
GteClipStats gte_nclip_precise_stats(void);
int gte_nclip_func_stats(GteClipCount* counts, int most);  // returns how many
int gte_nclip_site_stats(GteClipCount* counts, int most);
void gte_nclip_stats_reset(void);

// Everything recorded so far is stale: after a state load.
void gte_precision_timeline_invalidate(void);

// Around an extra render pass, which leaves nothing here. One at a time.
void gte_precision_checkpoint_begin(void);
void gte_precision_checkpoint_rollback(void);

// After an SWC2: a stored screen point (registers 12 to 15) takes its exact position along.
static inline void gte_precision_store_word(uint32_t address, uint32_t reg) {
    if (PSX_UNLIKELY(g_pgxp_active) && reg >= 12 && reg <= 15 && !g_ls_replay_active) {
        pgxp_store_gte_reg(address, reg);
    }
}

// The exact position and depth behind a word that the GPU reads from memory; 0: none is known.
int gte_precision_load_word(uint32_t address, uint32_t word, int32_t* x_q16, int32_t* y_q16,
                            uint16_t* z);

PSX_C_END
