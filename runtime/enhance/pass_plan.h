// Fills the time between two frames of the game with pictures of their own: which ones are due, how
// many of them the host has time for, and which one a moment wants. Plugins call the first part;
// the rest is arithmetic that the renderer uses. Emulation thread only.
#pragma once

#include <stdint.h>

#include "enhance/render_passes.h"
#include "support/c_linkage.h"

PSX_C_BEGIN

// ---- For plugins ----

typedef struct RenderPassFrameRequest {
    uint32_t struct_size;    // sizeof(RenderPassFrameRequest), or more
    uint32_t frames;         // guest frames to fill: 1 to 8
    uint32_t offset_frames;  // ... from so many after the last one that was shown: 0 to 8
    uint16_t x, y, w, h;     // what the pictures are drawn into
} RenderPassFrameRequest;

// Once for each frame that the game has finished: plans its pictures and draws each of them. The
// function gets their phases. Returns how many were kept.
uint32_t psx_mod_render_pass_frame(CPUState* cpu, const RenderPassFrameRequest* request,
                                   RenderPassDraw draw, void* user);

// The plan alone, for plugins that call psx_mod_render_pass themselves.
uint32_t psx_mod_render_pass_plan(uint32_t frames, uint32_t offset_frames, uint32_t* phases,
                                  uint32_t capacity);

// Shows as many pictures as an option of the plugin's package says ("display": as many as the
// display can), and lets passes fill them.
int psx_mod_activate_render_pass_rate(const char* package, const char* feature, const char* option,
                                      uint32_t flip);
// The pictures are shown with the game's next change of buffers. 0: to the one that they are drawn
// into. 1: to another one; the frame that this one held comes before them then.
int psx_mod_set_render_pass_flip(uint32_t flip);

PSX_C_END

// ---- Which pictures ----

constexpr uint32_t MOST_PASSES = 16;  // of a plan
constexpr uint32_t PHASE_ONE = 0x10000;
constexpr uint32_t MOST_FRAMES_APART = 8;  // pictures that a pass may lie between

struct PassPlanInputs {  // times in ticks
    double first_present, period;
    double span_start, span_length;
    double cost, budget;  // of a pass; of all
    uint32_t most;
};

// Phases of the passes to draw, 1 to 65535, ascending. `offered` gets how many there would be with
// all the time in the world.
uint32_t render_pass_plan_phases(const PassPlanInputs& in, uint32_t* phases, uint32_t* offered);

double render_pass_budget(double spare, double prior_passes, double span, double fraction);

// ---- What a pass costs ----

struct PassCostModel {
    double estimate = 0;  // ticks
    double warm_up[3] = {};
    uint32_t samples = 0;  // of the three
    uint32_t skipped = 0, plans = 0;
    uint32_t interval = 0;       // plans between two warm-ups; 0: the usual one
    double estimate_before = 0;  // the warm-up under way
};

// `unusual` samples, taken while textures were made, are skipped unless there are no others.
void render_pass_cost_add(PassCostModel& model, bool unusual, double ticks);
double render_pass_cost_estimate(const PassCostModel& model);  // 0: not known yet
bool render_pass_cost_note_plan(PassCostModel& model);         // true: it is measured anew

double render_pass_ema(double mean, double sample);

// ---- Which picture a moment wants ----

struct PassChoice {
    uint32_t lower, upper;
    double weight;  // of the upper one
};

// `x` is where in the span the moment lies; the last picture stays up to 4. False behind that.
bool render_pass_gen_select(const uint32_t* phases, uint32_t count, bool hold, double x,
                            PassChoice* choice);

// The oldest of those whose bit is set; -1: none is.
int render_pass_generation_oldest(uint32_t mask, const uint64_t* serials, int count);
// Where a new one goes: a free place, else that of the oldest, but never the current one's.
int render_pass_generation_write(int current, uint32_t used, const uint64_t* serials, int count);
