// Two pictures of one moment, seen from two eyes: a plugin draws the game's frame once for each
// (enhance/render_passes.h tells how), and both are shown side by side, or handed to the plugin.
// Emulation thread only.
#pragma once

#include <stdint.h>

#include "core/cpu/render_pose.h"
#include "enhance/render_passes.h"
#include "support/c_linkage.h"

PSX_C_BEGIN

typedef struct RenderPairRequest {
    uint32_t struct_size;  // sizeof(RenderPairRequest), or more
    uint32_t frames;       // guest frames that a pair may take: 1 to 8
    uint16_t x, y, w, h;   // what both eyes draw into
} RenderPairRequest;

// Draws the left eye (0), then the right one (1), and publishes both. 0 when one of them failed, or
// when pairs take too long and this one is left out. The other form is for two players.
int psx_mod_render_stereo(CPUState* cpu, const RenderPairRequest* request, RenderPassDraw draw,
                          void* user);
int psx_mod_render_local_pair(CPUState* cpu, const RenderPairRequest* request, RenderPassDraw draw,
                              void* user);
uint32_t psx_mod_render_stereo_status(void);  // as psx_mod_render_pass_status

// Both pictures as rows of RGBA, w x h each, the left one first. `bytes` must be 8 * w * h at
// least.
int psx_mod_render_capture_rgba_pair(CPUState* cpu, const RenderPairRequest* request,
                                     RenderPassDraw draw, void* left_user, void* right_user,
                                     void* pixels, uint64_t bytes);

// Inside a pass: where the eye is. The game's own camera is 0, 0, 0.
int psx_mod_render_view_offset(int32_t x, int32_t y, int32_t z);
int psx_mod_render_view(const RenderPose* pose);

// Whether published pairs are shown in the game's picture's place.
int psx_mod_set_stereo_presentation(uint32_t on);  // 0 or 1
int psx_mod_set_local_pair_presentation(int on);

// How long a pair may take, below 1000 ms; 0: four fifths of its frames.
void psx_mod_stereo_set_budget_ms(double ms);
void psx_mod_stereo_reset_budget(void);

// Stages (debug/frame_trace.h) and notes of the plugin's own, while an eye is traced.
void psx_mod_frame_trace_stage_begin(int stage);
void psx_mod_frame_trace_stage_end(int stage);
void psx_mod_frame_trace_note(const char* text);

void stereo_pairs_reset_session(void);

// Whether a pair is still young enough to be shown.
int render_pass_stereo_pair_fresh(uint64_t pair_cycle, uint64_t now_cycle, uint64_t vblank_cycles);

// ---- Statistics ----

enum { STEREO_BUDGET_DERIVED = 0, STEREO_BUDGET_BY_MOD, STEREO_BUDGET_BY_ENVIRONMENT };

typedef struct RenderStereoStats {
    uint64_t attempts, pairs, refused, failed, shed;
    uint64_t last_pair_id, last_guest_cycle;
    uint64_t eye_cycles[2], eye_hashes[2];
    int32_t eye_view[2][3];
    double last_pair_ms, avg_pair_ms;
    int32_t last_eye;          // -1: none
    const char* last_failure;  // literals; null: none
    uint64_t last_failed_attempt, retained_pair_id;
    int32_t last_failed_eye;
    const char* last_failed_reason;
    uint64_t shed_streak, shed_streak_max;
    uint32_t shed_streak_ms;
    uint64_t stale_frames, budget_resets;
    double budget_ms;
    uint32_t budget_source;
    uint64_t last_pair_age_ms;
    int32_t shedding;
    uint64_t checkpoint_saves, checkpoint_reuses, checkpoint_ram_bytes;
} RenderStereoStats;

RenderStereoStats* render_stereo_get_stats(RenderStereoStats* stats);

PSX_C_END

// ---- Which pairs to leave out ----

// A pair costs two frames of the game's drawing; where the host is too slow for that, the last pair
// stays on the screen for a few frames, and now and then one is drawn to see whether things have
// got better. Times are host milliseconds.
struct StereoShedPolicy {
    bool enabled = true;
    double budget_ms = 0;
    double probe_ms = 250;    // longest time without a pair
    uint32_t max_streak = 8;  // most pairs left out in a row
    double hysteresis = 0.9;  // of the budget, below which all pairs are drawn again

    double avg_ms = 0;  // what a pair takes
    bool shedding = false;
    bool probe_pending = false;  // the next pair tells how things are now
    uint32_t streak = 0;         // left out since the last one that was drawn
    uint64_t streak_start_ms = 0;
    uint64_t last_ok_ms = 0;
    bool has_ok = false;
    uint64_t pairs_noted = 0, total_sheds = 0;
};

StereoShedPolicy stereo_shed_policy_from_env();           // PSX_STEREO_SHED and its siblings
void stereo_shed_policy_reset(StereoShedPolicy& policy);  // forgets what pairs took

bool stereo_shed_policy_should_shed(StereoShedPolicy& policy, uint64_t now_ms);
void stereo_shed_policy_note_pair(StereoShedPolicy& policy, uint64_t now_ms, bool ok,
                                  double pair_ms);

uint32_t stereo_shed_policy_streak_ms(const StereoShedPolicy& policy, uint64_t now_ms);
uint64_t stereo_shed_policy_pair_age_ms(const StereoShedPolicy& policy, uint64_t now_ms);
