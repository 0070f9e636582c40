// The one render pass that can run, shared by those who admit, run, guard and count it. Private to
// the passes; emulation thread only.
#pragma once

#include <csetjmp>
#include <cstdint>

#include "enhance/render_passes.h"
#include "guest/cpu_state.h"

// What a pass draws. Eyes are numbered, the left one first.
enum PassKind {
    PASS_LOCAL_VIEW = -2,
    PASS_BETWEEN = -1,
    PASS_LEFT_EYE = 0,
    PASS_RIGHT_EYE = 1,
    PASS_LEFT_LOCAL = 2,
    PASS_RIGHT_LOCAL = 3
};
inline bool pass_is_eye(int kind) {
    return kind >= PASS_LEFT_EYE;
}

// What the last pass of an eye saw.
struct PassEye {
    uint64_t start_cycle = 0;
    uint64_t hash = 0;  // of the machine before it; only while passes are verified
    int32_t view[3] = {};
};

struct PassRun {
    RenderPassStats stats = {};
    RenderPassFailure failure = {};  // of the pass under way

    const CPUState* cpu = nullptr;  // while its guest code runs
    bool active = false;            // between checkpoint and restore
    bool can_leave = false;         // `exit` leads back into it
    jmp_buf exit;
    bool device_read = false, watchdog_fired = false;
    const char* left_for = nullptr;  // any other reason

    uint64_t plan_serial = 0;  // of plans and pairs: what belongs together
    bool opens_generation = false;
    uint32_t wanted_frames = 0;  // of the plan

    // The checkpoint of the left eye serves the right one.
    bool baseline_valid = false;
    bool captures_pair = false;  // for the plugin's own use
    uint64_t checkpoint_saves = 0, checkpoint_reuses = 0, checkpoint_ram_bytes = 0;
    PassEye eyes[2];
    const char* eye_failure = nullptr;
};
extern PassRun pass_run;

uint32_t pass_admission(int kind);

// Cycles that a native overlay function has not charged yet belong to the game, not to a pass.
void pass_settle_guest_time();

// One pass from begin to end; 1 when its picture was kept.
int pass_transaction(CPUState* cpu, const RenderPassRequest* request, RenderPassDraw draw,
                     void* user, int kind);

// Whether the second eye may share the first one's checkpoint, PSX_STEREO_BASELINE.
bool pass_shares_baseline();

// Cycles that a pass may take, and what happens then.
uint64_t pass_watchdog_cycles();
void pass_watchdog_overrun();

// ---- What the console is like before it, and how it becomes so again ----

// Null, or what there was no memory for. With `again` nothing but the renderer's side has moved
// since the last one, which then still holds for the rest.
const char* pass_checkpoint_save(const CPUState& cpu, bool again);
void pass_checkpoint_restore(CPUState& cpu);

// A number for everything that a pass must leave alone.
uint64_t pass_state_hash(const CPUState& cpu);

// Whether the host's own nesting is as it was saved, after guest code has returned.
bool pass_nesting_is_balanced();

// What a long jump has left open, in words. Returns the number of differences.
int pass_describe_nesting(char* text, int size);
