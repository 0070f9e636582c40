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

// What a mod asks for, before the session is armed.
void pgxp_mod_request(int requested, int cpu_mode, int culling);
void psx_pgxp_session_reset(void);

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

// Since the start.
typedef struct PgxpStats {
    uint64_t produced, stored;  // vertices from the GTE, and of these into memory
    uint64_t lookups, by_word, by_position, plain;  // by the GPU, and how they were answered
    uint64_t mismatches, rejected;                  // the word or the place did not fit
    uint64_t exact_projections, refused_projections, exact_clips;
} PgxpStats;
PgxpStats pgxp_get_stats(void);

void pgxp_suppress_begin(void);
void pgxp_suppress_end(void);
void pgxp_invalidate_all(void);

// --- Memory bus: a store that no guest instruction made ---

void pgxp_invalidate_word(uint32_t address);

// --- Interpreter, after each instruction that moves or computes a word ---

void psx_pgxp_load(CPUState* cpu, uint32_t word, uint32_t address, uint32_t value);
void psx_pgxp_store(CPUState* cpu, uint32_t word, uint32_t address, uint32_t value);
void psx_pgxp_alu(CPUState* cpu, uint32_t word, uint32_t result, uint32_t a, uint32_t b);
void psx_pgxp_muldiv(CPUState* cpu, uint32_t word, uint32_t hi, uint32_t lo, uint32_t rs,
                     uint32_t rt);
void psx_pgxp_cop2(CPUState* cpu, uint32_t word, uint32_t value, uint32_t address);

// --- GTE ---

typedef struct PgxpProjection {
    float x, y, w, k;
} PgxpProjection;

typedef struct PgxpMvmva {
    uint32_t matrix, vector, translation, shift;  // shift: 0 or 12
    int16_t elements[9];
    int16_t components[3];
    int64_t translation_terms[3];  // times 4096
    int32_t mac[3], ir[3];
    uint32_t flag;
} PgxpMvmva;

void pgxp_gte_reg_written(uint32_t reg, uint32_t value);
void pgxp_gte_op_end(uint32_t command);
void pgxp_gte_mvmva(const PgxpMvmva* command);
void pgxp_gte_push_sxy(int32_t x_q16, int32_t y_q16, uint32_t sz, uint32_t sxy);
void pgxp_store_gte_reg(uint32_t address, uint32_t reg);

// A projection from the sums of the matrix product, before anything is cut. 0: none; 1: exact; 2:
// beyond what the console can count.
typedef struct PgxpSums {
    int64_t mac[3];  // times 4096
    int32_t shift, ir1, ir2;
    uint32_t sz, distance;
    int32_t ofx, ofy;   // 16.16
    int32_t spread[2];  // of x: numerator, denominator
} PgxpSums;
int pgxp_project_precise(const PgxpSums* sums, double* x, double* y);
int pgxp_ppp_accept(int32_t x_q16, int32_t y_q16, uint32_t sxy);  // whether it is the same point
void pgxp_gte_mark_unclamped(float depth);
void pgxp_gte_set_projection(const PgxpProjection* projection);

// Of SXY0 to SXY2 as they hold these words. 0: not known.
int pgxp_get_gte_sxy_checked(int number, uint32_t word, int32_t* x_q16, int32_t* y_q16);
int pgxp_get_gte_projection(int number, uint32_t word, PgxpProjection* projection);
int pgxp_gte_nclip_precise(const uint32_t points[3], int64_t* area);

// --- GPU ---

#define PGXP_NO_ADDRESS 0xFFFFFFFFu

// The precise vertex behind a packet word in 16.16. Returns its source: 2 the word's own shadow,
// 1 the geometry-correction table, 0 the integer coordinates that were passed in.
int pgxp_get_precise_vertex(uint32_t address, uint32_t word, int32_t x, int32_t y, int32_t* x_q16,
                            int32_t* y_q16, uint16_t* z);
int pgxp_load_precise_word(uint32_t address, uint32_t word, int32_t* x_q16, int32_t* y_q16,
                           uint16_t* z);  // 0: no exact position with a depth
float pgxp_get_unclamped_depth(uint32_t address, uint32_t word);  // 0: none
int pgxp_load_projection(uint32_t address, uint32_t word, PgxpProjection* out);

PSX_C_END
