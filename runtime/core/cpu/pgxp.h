// Precision geometry: sub-pixel coordinates that travel beside guest words from the GTE through
// registers and memory to the GPU. Whoever feeds it tests `g_pgxp_active` first; the GTE tests
// GTE_WATCH_PRECISION (core/cpu/gte_watch.h), which follows it. Translated code takes part where it
// stores screen points from the GTE, and its vertices are found again by their place on the screen
// (core/cpu/gte_precision.h). Emulation thread only.
#pragma once

#include <stdint.h>

#include "guest/cpu_state.h"
#include "support/c_linkage.h"

PSX_C_BEGIN

extern int g_pgxp_active;
extern int g_pgxp_in_space;  // and vertices take their projections along

// --- Switches and sessions ---

// What the settings ask for. Start-up arms it once a session, when the renderer is chosen.
typedef struct PgxpSettings {
    int geometry_correction, perspective_texturing, cpu_mode;
    int tolerance_given, position_fallback_given;
    float tolerance;
    int position_fallback;
    int preserve_projection;
    int mods_only;          // only a mod may switch it on
    int culling_forbidden;  // in netplay
} PgxpSettings;

typedef struct PgxpSession {
    int geometry_correction, perspective_texturing, cpu_mode, culling;
    int by_mod;
} PgxpSession;

PgxpSession psx_pgxp_session_arm(const PgxpSettings* settings);  // what is on now

int pgxp_enabled(void);
void pgxp_set_enabled(int on);
int pgxp_projection_tracking(void);
void pgxp_set_projection_tracking(int on);
int pgxp_culling(void);

typedef struct PgxpOptions {
    int cpu_mode, position_fallback, preserve_projection, culling;
    int suppressed;  // is told only
    float tolerance;
} PgxpOptions;
PgxpOptions pgxp_options(void);
void pgxp_set_options(const PgxpOptions* options);

// Counted while the debug server runs. Where the GPU's vertices got their places from:
typedef struct PgxpStats {
    uint64_t lookups;
    uint64_t dataflow_hit, fallback_hit, native;  // beside the word; by the point; whole pixels
    uint64_t value_mismatch;                      // another word, or a half without a place
    uint64_t trunc_reject, tolerance_reject;      // it belongs to another pixel; it is too far
    uint64_t depth_only;                          // too far, but the depth was taken
    uint64_t w_valid;                             // with a depth
    uint64_t produced, swc2_stores;               // by the GTE; of these into memory
    uint64_t ppp_produced, ppp_window_fallback;   // exact projections, and refused ones
    uint64_t tri_precise, tri_mixed, tri_native;  // triangles: all corners, some, none
    uint64_t rect_bypass, rect_partial;           // upright quads drawn as triangles, or not
    uint64_t nclip_precise, nclip_disagree, nclip_corrected;
    struct {
        uint64_t lookups, hit, untracked, mismatch, partial, no_z;
    } word;  // of pgxp_load_precise_word()
} PgxpStats;
PgxpStats pgxp_get_stats(void);

void pgxp_suppress_begin(void);
void pgxp_suppress_end(void);
void pgxp_invalidate_all(void);

// --- Memory bus: a store that no guest instruction made ---

void pgxp_invalidate_word(uint32_t address);

typedef struct PgxpProjection {
    float x, y, w, k;
} PgxpProjection;

// --- One word's exact value, for who saves the word and puts it back during a render pass ---

typedef struct PGXPWordShadow {
    uint32_t address, word, generation;
    uint32_t valid;  // 0: the word had none
    int32_t x, y;
    uint16_t z, flags;
    PgxpProjection projection;
} PGXPWordShadow;

// 0 where memory has no such values, or when the record is none of this pass.
int pgxp_capture_word_shadow(uint32_t address, uint32_t word, PGXPWordShadow* shadow);
int pgxp_restore_word_shadow(uint32_t address, uint32_t word, const PGXPWordShadow* shadow);
int pgxp_restore_relocated_word_shadow(uint32_t address, uint32_t word,
                                       const PGXPWordShadow* shadow);  // elsewhere

// --- Interpreter, after each instruction that moves or computes a word ---

void psx_pgxp_load(CPUState* cpu, uint32_t word, uint32_t address, uint32_t value);
void psx_pgxp_store(CPUState* cpu, uint32_t word, uint32_t address, uint32_t value);
void psx_pgxp_alu(CPUState* cpu, uint32_t word, uint32_t result, uint32_t a, uint32_t b);
void psx_pgxp_muldiv(CPUState* cpu, uint32_t word, uint32_t hi, uint32_t lo, uint32_t rs,
                     uint32_t rt);
void psx_pgxp_cop2(CPUState* cpu, uint32_t word, uint32_t value, uint32_t address);

// --- GTE ---

typedef struct PgxpMvmva {
    uint32_t matrix, vector, translation, shift;  // shift: 0 or 12
    int16_t elements[9];
    int16_t components[3];
    int64_t translation_terms[3];  // times 4096
    int32_t mac[3], ir[3];
    uint32_t flag;
} PgxpMvmva;

void pgxp_gte_reg_written(uint32_t reg, uint32_t value);  // SXY0 to SXYP, while active
void pgxp_gte_op_end(uint32_t command);
void pgxp_gte_mvmva(const PgxpMvmva* command);
void pgxp_store_gte_reg(uint32_t address, uint32_t reg);
// The same for a screen point that the game stores with flags in its unused bits. 0: not kept.
int pgxp_store_flagged_gte_sxy(uint32_t address, uint32_t reg, uint32_t gte_word, uint32_t word);

// A vertex's way through the projection, before anything was cut.
typedef struct PgxpSums {
    int64_t mac[3];  // times 4096
    int32_t shift, ir1, ir2;
    uint32_t sz, distance;
    int32_t ofx, ofy;   // 16.16
    int32_t spread[2];  // of x: numerator, denominator
} PgxpSums;
// The place that follows from them. 0: none; 1: exact; 2: beyond what the console can count.
int pgxp_project_precise(const PgxpSums* sums, int32_t* x_q16, int32_t* y_q16);

// While active: a vertex was projected to the screen point `sxy`. `place` is the console's own, in
// 16.16, and becomes the exact one where that belongs to the same point.
void pgxp_gte_push_projected(const PgxpSums* sums, uint32_t sxy, int32_t place[2]);
void pgxp_gte_set_projection(const PgxpProjection* projection);

// Of SXY0 to SXY2 as they hold these words. 0: not known.
int pgxp_get_gte_sxy_checked(int number, uint32_t word, int32_t* x_q16, int32_t* y_q16);
int pgxp_get_gte_projection(int number, uint32_t word, PgxpProjection* projection);
int pgxp_gte_nclip_precise(const uint32_t points[3], int64_t* area);
void pgxp_note_nclip(int disagrees, int corrected);

// --- GPU ---

#define PGXP_NO_ADDRESS 0xFFFFFFFFu

// The precise vertex behind a packet word in 16.16. Returns its source: 2 the word's own shadow,
// 1 the geometry-correction table, 0 the integer coordinates that were passed in.
int pgxp_get_precise_vertex(uint32_t address, uint32_t word, int32_t x, int32_t y, int32_t* x_q16,
                            int32_t* y_q16, uint16_t* z);
// Gives the corners of a polygon their exact places and depths; 0: none was found. `words` are the
// command's; its vertices may have moved since.
typedef struct DrawCommand DrawCommand;
int pgxp_place_corners(DrawCommand* command, const uint32_t* words);
// The same one by one, counted. Returns a bit for each that was found.
uint32_t pgxp_place_each_corner(DrawCommand* command, const uint32_t* words);

int pgxp_probe_precise_vertex(uint32_t address, uint32_t word, int32_t x, int32_t y);  // uncounted
void pgxp_note_rect_bypass(int all_precise);  // of an upright quad some corners are
int pgxp_load_precise_word(uint32_t address, uint32_t word, int32_t* x_q16, int32_t* y_q16,
                           uint16_t* z);  // 0: no exact position with a depth
// `z`, or what stands beside the word where the console could not count so far.
float pgxp_get_full_depth(uint32_t address, uint32_t word, uint16_t z);
int pgxp_load_projection(uint32_t address, uint32_t word, PgxpProjection* out);

PSX_C_END
