// Changes how fine the OpenGL renderer's picture is while the game runs. What was drawn stays, at
// its new size, and nothing is read back. Emulation thread only.
#pragma once

#include <stdint.h>

#include <atomic>

int gl_renderer_internal_scale_live_capable(void);

// The player's choice. The new scale, perhaps a smaller one that fits the card, or 0 when refused.
int gl_renderer_set_internal_scale_live(int scale);

// ---- Dynamic resolution: steps below that choice ----

void gl_renderer_set_dynamic_resolution(int on);
int gl_renderer_dynamic_resolution_ceiling(void);    // 0: there is nothing to choose from
int gl_renderer_request_internal_scale(int scale);   // with the next present; 0 when refused
int gl_renderer_step_internal_scale_now(int scale);  // in turn with what is drawn; 0 when refused

typedef struct GlDynresStats {
    int32_t level, ceiling, pending;
    uint64_t steps, deferred, refused, reallocations, wide_reallocations;
    int32_t from, to;
    double total_ms, drain_ms, make_ms, rescale_ms, wide_ms;  // of the last step
} GlDynresStats;
void gl_renderer_dynres_stats(GlDynresStats* stats);

// Time of the emulation's, or the render thread's, that a coarser picture would not save, in ticks
// of the performance counter since the start.
typedef struct GlHostLedger {
    uint64_t wait_ticks;     // for pictures between frames
    uint64_t pass_ticks;     // for drawing them
    uint64_t between_ticks;  // for showing them
    uint64_t swap_ticks;     // waiting for the display
    uint64_t betweens, swaps;
} GlHostLedger;
void gl_renderer_host_ledger(GlHostLedger* ledger);

// Whichever thread presents counts here.
struct GlLedger {
    std::atomic<uint64_t> wait_ticks, pass_ticks, between_ticks, swap_ticks, betweens, swaps;
};
extern GlLedger gl_ledger;

void gl_note_swap(uint64_t ticks);
void gl_take_pending_scale();  // at the end of a present
void gl_scale_change_end();    // the context is about to go
