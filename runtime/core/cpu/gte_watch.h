// The GTE's commands have four forms. The plain one computes what the console does and nothing
// else. The noted one does the same, squeezes the picture where the display is wider, and tells
// where each vertex went. The exact one is a quick way to the same, for when only precise geometry
// wants to know. The watched one calls the hooks below, where enhancements change a projection from
// its first step on. Whoever asks decides which one runs: one test for each command. Emulation
// thread only.
#pragma once

#include <stdint.h>

#include "core/cpu/pgxp.h"
#include "guest/cpu_state.h"

// Who asks. Each sets its bit when it is switched on and clears it when it is switched off.
enum {
    // Notes are enough:
    GTE_WATCH_PRECISION = 1 << 0,   // exact values beside registers (core/cpu/pgxp.h)
    GTE_WATCH_CORRECTION = 1 << 1,  // exact positions by screen point (core/cpu/gte_precision.h)
    GTE_WATCH_CAPTURE = 1 << 2,     // where projected vertices come from (core/cpu/gte_origins.h)
    GTE_WATCH_SQUEEZE = 1 << 3,     // a wider display (core/cpu/gte_projection.h)
    GTE_WATCH_POINTS = 1 << 4,      // mods ask which points were projected (enhance/wide_tags.h)
    GTE_NOTES = (1 << 5) - 1,

    GTE_WATCH_CULLING = 1 << 5,       // exact signs of culling tests; these alone are watched
    GTE_WATCH_REGISTERS = 1 << 6,     // exact values stand beside what commands overwrite
    GTE_WATCH_VIEW = 1 << 7,          // another view or shape (core/cpu/gte_projection.h)
    GTE_WATCH_POST_EFFECTS = 1 << 8,  // they follow the projection
    GTE_WATCH_REPLAY = 1 << 9,        // enhance/projection.h captures or replays projections
    GTE_WATCH_PROJECTIONS = 1 << 10   // wide pictures draw what reaches behind the eye
};
extern uint32_t g_gte_watches;
void gte_watch(uint32_t watch, int on);

// One vertex on its way through RTPS or RTPT. The command fills it from top to bottom; the hooks
// may change what stands in it by then, and the command goes on with that.
struct GteProjection {
    CPUState* cpu;
    uint32_t command;
    int vertex;  // 0 to 2
    int shift;   // of the results: 0 or 12

    int64_t translation[3];  // TRX to TRZ
    uint32_t distance;       // of the projection plane: H

    int64_t sums[3];  // what goes to MAC1 to MAC3 before the shift

    int32_t ir1, ir2;
    uint32_t depth;     // SZ3
    int64_t quotient;   // distance / depth in 16.16, saturated
    int64_t x, y;       // on the screen, in 16.16 pixels, with OFX and OFY
    int32_t spread[2];  // what widened x, numerator and denominator: 1, 1
    bool projective;    // x and y came from exact sums

    uint32_t point;  // SXY2, saturated
};

// How much of x is left on a wider display.
struct GteSqueeze {
    int32_t numerator = 1, denominator = 1;
    int64_t factor = 0;  // their quotient times 2^56, and a trace more: whole results stay whole

    GteSqueeze() = default;
    GteSqueeze(int32_t numerator, int32_t denominator)
        : numerator(numerator),
          denominator(denominator),
          factor(int64_t((__int128(numerator) << 56) / denominator) + 1) {}
};
const GteSqueeze* gte_squeeze_now(const CPUState* cpu);  // null: all of it is
// What integer division would find, for products of an IR register and a quotient. The game waits
// for screen points, and this takes a quarter of a division's time.
inline int64_t gte_squeezed(int64_t x, const GteSqueeze& by) {
    return int64_t(__int128(x << 8) * by.factor >> 64) + (x < 0);
}

// After a vertex that the GTE's own registers do not tell all about. `x` and `y` are the console's
// own place, in 16.16.
void gte_note_vertex(const PgxpSums* sums, int64_t x, int64_t y, uint32_t point);
// After one that has no better place: nearer than half the distance of the screen, or beyond what
// the GPU can address.
void gte_note_console_place(int64_t x, int64_t y, uint32_t depth, uint32_t point);

// The instruction that called the game's function that runs the command, as a physical address.
inline uint32_t gte_call_site(const CPUState* cpu) {
    return (cpu->gpr[GPR_RA] - 8) & 0x1FFFFFFF;
}

// In the order of their calls, in core/cpu/gte_projection.cpp:
void gte_projection_begin(GteProjection* p);  // translation and distance are known
void gte_projection_turn(GteProjection* p);   // the sums are
void gte_projection_place(GteProjection* p);  // the position is
void gte_projection_end(const GteProjection* p);
int32_t gte_clip_for_eye(const CPUState* cpu, int32_t mac0);

// And in core/cpu/gte_precision.cpp:
int32_t gte_watched_clip(CPUState* cpu, int32_t mac0);  // MAC0 after NCLIP; the points are in SXY
void gte_watched_product(const PgxpMvmva* product);     // after MVMVA
void gte_watched_command_end(CPUState* cpu, uint32_t command);
