// Decides which stereo pairs to leave out. A pair costs two frames of the game's drawing; where the
// host is too slow for that, the last pair stays on the screen for a few frames, and now and then
// one is drawn to see whether things have got better. Times are host milliseconds.
#pragma once

#include <cstdint>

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
