#include "enhance/stereo_shedding.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

namespace {

uint64_t time_since(uint64_t start, uint64_t now) {
    return now > start ? now - start : 0;
}

// Also for text that is no number.
void read(const char* name, double low, double high, double& value) {
    if (const char* text = std::getenv(name)) {
        const double asked = std::strtod(text, nullptr);
        value = std::isnan(asked) ? low : std::clamp(asked, low, high);
    }
}

}  // namespace

StereoShedPolicy stereo_shed_policy_from_env() {
    StereoShedPolicy policy;
    if (const char* text = std::getenv("PSX_STEREO_SHED")) {
        policy.enabled = *text && *text != '0';
    }
    if (const char* text = std::getenv("PSX_STEREO_SHED_MAX_STREAK")) {
        policy.max_streak = uint32_t(std::clamp(std::strtol(text, nullptr, 0), 1l, 240l));
    }
    read("PSX_STEREO_SHED_PROBE_MS", 10, 5000, policy.probe_ms);
    read("PSX_STEREO_SHED_HYSTERESIS", 0.5, 1, policy.hysteresis);
    return policy;
}

void stereo_shed_policy_reset(StereoShedPolicy& policy) {
    policy.avg_ms = 0;
    policy.shedding = policy.probe_pending = false;
    policy.streak = 0;
    policy.streak_start_ms = policy.pairs_noted = 0;
}

bool stereo_shed_policy_should_shed(StereoShedPolicy& policy, uint64_t now_ms) {
    if (!policy.enabled) {
        return false;
    }
    if (policy.avg_ms > policy.budget_ms) {
        if (!policy.shedding) {
            policy.shedding = true;
            policy.streak = 0;
            policy.streak_start_ms = now_ms;
        }
    } else if (policy.avg_ms < policy.budget_ms * policy.hysteresis) {
        policy.shedding = false;
        policy.streak = 0;
    }
    if (!policy.shedding) {
        return false;
    }
    if (policy.streak < policy.max_streak &&
        time_since(policy.streak_start_ms, now_ms) < uint64_t(policy.probe_ms)) {
        ++policy.streak;
        ++policy.total_sheds;
        return true;
    }
    policy.probe_pending = true;
    policy.streak = 0;
    policy.streak_start_ms = now_ms;
    return false;
}

void stereo_shed_policy_note_pair(StereoShedPolicy& policy, uint64_t now_ms, bool ok,
                                  double pair_ms) {
    pair_ms = std::max(pair_ms, 0.0);
    if (policy.probe_pending) {
        policy.probe_pending = false;
        policy.avg_ms = pair_ms;
        if (pair_ms <= policy.budget_ms) {
            policy.shedding = false;
            policy.streak = 0;
        }
    } else {
        policy.avg_ms = policy.pairs_noted ? 0.9 * policy.avg_ms + 0.1 * pair_ms : pair_ms;
    }
    ++policy.pairs_noted;
    if (ok) {
        policy.last_ok_ms = now_ms;
        policy.has_ok = true;
    }
}

uint32_t stereo_shed_policy_streak_ms(const StereoShedPolicy& policy, uint64_t now_ms) {
    return policy.shedding ? uint32_t(std::min<uint64_t>(time_since(policy.streak_start_ms, now_ms),
                                                         UINT32_MAX))
                           : 0;
}

uint64_t stereo_shed_policy_pair_age_ms(const StereoShedPolicy& policy, uint64_t now_ms) {
    return policy.has_ok ? time_since(policy.last_ok_ms, now_ms) : 0;
}
