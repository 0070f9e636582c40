// What a rollback engine would answer. Netplay, the frontend step, the scheduler and the GPU ask it
// whether frames are being replayed, held back or recovered. This program has no such engine, so
// every answer here is final: nothing to replay, nothing to wait for.
#pragma once

#include <cstdint>

#include "guest/cpu_state.h"
#include "support/c_linkage.h"

PSX_C_BEGIN

// ---- Nothing to do ----

inline void psx_netplay_rb_bind(void) {}
inline void psx_netplay_rb_start(void) {}
inline void psx_netplay_rb_shutdown(void) {}
inline void psx_netplay_rb_cold_reset(void) {}
inline void psx_netplay_rb_poll(void) {}
inline void psx_netplay_rb_flush_resume(void) {}
inline void psx_netplay_rb_request_snap(void) {}
inline void psx_netplay_rb_clear_fmv_desync_hold(void) {}
inline void psx_netplay_rb_request_post_fmv_heal_kf(void) {}
inline void psx_netplay_rb_poll_replay_stall(void) {}
inline void psx_netplay_rb_pump(void) {}
inline void psx_netplay_rb_boot_dig0_note_local(void) {}
inline void psx_netplay_rb_boot_dig0_note_peer(void) {}
inline void psx_netplay_rb_tip_hold_block_quiet(void) {}
inline void psx_netplay_rb_finish_frame(void) {}
inline void psx_netplay_rb_ownership_step(void) {}
inline void np_sched_bind(void) {}
inline void np_sched_reset_session(void) {}
inline void np_sched_wire_for_sim(void) {}
inline void np_sched_sync_delay_from_session(void) {}
inline void np_sched_note_remote_hit(void) {}
inline void np_sched_post_admit(void) {}
inline void np_sched_set_admit_stall(void) {}
inline void np_sched_clear_admit_stall(void) {}
inline void np_sched_note_mispredict(void) {}
inline void np_sched_note_episode_boundary(void) {}
inline void psx_netplay_timesync_on_episode_boundary(void) {}
inline void np_sched_arm_absurd_invent_catchup(void) {}

// ---- No, none, zero ----

#define ANSWERS_NO(question)    \
    inline int question(void) { \
        return 0;               \
    }

ANSWERS_NO(psx_netplay_rb_top_level_resume_active)
ANSWERS_NO(psx_netplay_rb_begin_rewind)
ANSWERS_NO(psx_netplay_rb_tip_extend)
ANSWERS_NO(psx_netplay_rb_rewind_suppressed)
ANSWERS_NO(psx_netplay_rb_fmv_defer_rewind)
ANSWERS_NO(psx_netplay_rb_fmv_media_active)
ANSWERS_NO(psx_netplay_rb_lockstep_no_invent)
ANSWERS_NO(psx_netplay_rb_fmv_settle_active)
ANSWERS_NO(psx_netplay_rb_fmv_desync_hold)
ANSWERS_NO(psx_netplay_rb_post_fmv_heal_eligible)
ANSWERS_NO(psx_netplay_rb_fmv_episode_unsafe)
ANSWERS_NO(psx_netplay_rb_media_kf_probe_match)
ANSWERS_NO(psx_netplay_rb_media_kf_on_ready)
ANSWERS_NO(psx_netplay_rb_media_kf_busy)
ANSWERS_NO(psx_netplay_rb_take_promote_sweep)
ANSWERS_NO(psx_netplay_rb_fmv_unlock_grace_active)
ANSWERS_NO(psx_netplay_rb_boot_dig0_gate)
ANSWERS_NO(psx_netplay_rb_boot_dig0_mismatch_since_ms)
ANSWERS_NO(psx_netplay_rb_active)
ANSWERS_NO(psx_netplay_rb_is_resimulating)
ANSWERS_NO(psx_netplay_rb_tip_holding)
ANSWERS_NO(psx_netplay_rb_episode_target)
ANSWERS_NO(psx_netplay_rb_tip_hold_invent_slack)
ANSWERS_NO(psx_netplay_rb_tip_hold_rereplay_pending)
ANSWERS_NO(psx_netplay_rb_tip_hold_rereplay_from)
ANSWERS_NO(psx_netplay_rb_tip_runway)
ANSWERS_NO(psx_netplay_rb_ignore_peer_frame_commit)
ANSWERS_NO(psx_netplay_rb_abort_resim_core_mismatch)
ANSWERS_NO(psx_netplay_rb_load_pending)
ANSWERS_NO(psx_netplay_rb_baseline_fork_cap)
ANSWERS_NO(psx_netplay_rb_try_admit)
ANSWERS_NO(psx_netplay_rb_confirmed_frontier)
ANSWERS_NO(psx_netplay_rb_confirmed_remaining)
ANSWERS_NO(psx_netplay_rb_episode_count)
inline uint64_t psx_netplay_rb_take_replay_ticks(void) {
    return 0;
}
ANSWERS_NO(psx_netplay_rb_replay_ticks_total)
ANSWERS_NO(psx_netplay_rb_phase)
ANSWERS_NO(psx_netplay_rb_snap_count)
inline uint32_t psx_netplay_rb_sticky_bb_pc(void) {
    return 0;
}
ANSWERS_NO(psx_netplay_rb_rtt_estimate_ms)
ANSWERS_NO(np_sched_pre_admit)

#undef ANSWERS_NO

// ---- Answers of their own ----

inline int psx_netplay_rb_recover_null_pc(CPUState*, uint32_t* /*pc*/) {
    return 0;
}
inline int np_sched_real_delay_enabled(void) {
    return 1;
}
inline const char* np_sched_admit_stall_tag(void) {
    return "";
}

// `reason` may be null.
inline int np_sched_on_remote_miss(int, int, int, int, int, const char** reason) {
    if (reason) {
        *reason = "stub";
    }
    return 1;
}

// The CPU without its position, which may differ between peers that agree on the picture.
inline void psx_netplay_rb_cpu_for_present_digest(CPUState* out, const CPUState* cpu) {
    if (out && cpu) {
        *out = *cpu;
        out->pc = 0;
    }
}

PSX_C_END
