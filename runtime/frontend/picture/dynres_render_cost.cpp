#include "frontend/picture/dynres_render_cost.h"

#include <utility>

// The render thread may take nearly a whole frame's time without anybody noticing, but not more:
// then frames queue up and the emulation waits. Two steps down that gain nothing in a row are taken
// back: something else takes the time. After a change of scene the first step may skip levels, so
// that a heavy one does not start with a second of stutter.

namespace {

constexpr double ROUNDING = 1e-9;

}  // namespace

DynrtController::DynrtController(const DynrtParams& params, int floor, int ceiling, int level)
    : DynresLevels(params, floor, ceiling, level), p_(params) {
    arm_descent();
}

void DynrtController::arm_descent() {
    if (p_.descent_arm_s > 0) {
        descent_.armed = true;
        descent_.deadline = 0;
    }
}

void DynrtController::drop_window() {
    counters_.held_windows += open_.samples > 0;
    open_ = {};
    over_ = 0;
    headroom_s_ = 0;
    in_flight_ = false;
}

int DynrtController::sample(const DynrtSample& sample, double now) {
    if (forced_ || sample.period <= 0) {
        return level_;
    }
    if (sample.discontinuity || now < hold_until_) {
        if (sample.discontinuity || open_.samples) {
            drop_window();
        }
        return level_;
    }
    const double blocked = std::max(sample.blocked, 0.0);
    if (sample.interval - blocked > sample.period * p_.gap_factor) {
        hold(now, p_.gap_hold_s);
        explain("gap", now);
        return level_;
    }
    open_.period += sample.period;
    open_.interval += sample.interval;
    open_.blocked += blocked;
    open_.samples++;
    if (sample.frames > 0 && sample.cost >= 0) {
        open_.frames += sample.frames;
        open_.cost += sample.cost;
        open_.oversize += std::min(sample.cost, std::max(sample.oversize, 0.0));
    }
    if (open_.period >= p_.window_s - ROUNDING) {
        close_window(now);
    }
    return level_;
}

void DynrtController::close_window(double now) {
    const auto window = std::exchange(open_, {});
    counters_.windows++;
    if (window.frames == 0 || window.frames < window.samples * p_.thin_window_share) {
        thin_windows_++;
        over_ = 0;
        headroom_s_ = 0;
        in_flight_ = false;
        return;
    }
    const double period = window.period / window.samples,
                 interval = window.interval / window.samples;
    const double cost = window.cost / window.frames;
    last_.load = cost / period;
    last_.own_load = (window.cost - window.oversize) / window.frames / period;
    last_.blocked_share = window.interval > 0 ? window.blocked / window.interval : 0;
    last_.frames_a_second = window.interval > 0 ? window.samples / window.interval : 0;
    last_.guest_bound = last_.blocked_share < p_.idle_queue_share &&
                        interval > period * p_.guest_slow_factor &&
                        cost < interval * p_.guest_bound_cost_factor;
    guest_bound_windows_ += last_.guest_bound;
    last_.over =
        !last_.guest_bound && (last_.blocked_share >= p_.queue_share || last_.load >= budget());
    follow_descent(now);
    if (strike_.level && now - strike_.time > p_.strike_expiry_s) {
        strike_ = {};
    }
    if (in_flight_ && !judge_step(now)) {
        return;
    }
    forget_old_relapse(now);
    if (last_.over) {
        headroom_s_ = 0;
        over_++;
        relieve(now);
        return;
    }
    over_ = 0;
    if (descent_.used) {
        descent_ = {};
    }
    if (last_.guest_bound) {
        explain("guest-bound (no step)", now);
    }
    consider_up(window.period, now);
}

void DynrtController::follow_descent(double now) {
    if (descent_.armed && descent_.deadline == 0) {
        descent_.deadline = now + p_.descent_arm_s;
    } else if (descent_.armed && now > descent_.deadline) {
        descent_ = {};
    }
}

// The first window after a step still holds the change itself. False: nothing is decided now.
bool DynrtController::judge_step(double now) {
    if (++flight_.windows < 2) {
        return false;
    }
    in_flight_ = false;
    const bool queue_cleared =
        blocked_before_step_ >= p_.queue_share && last_.blocked_share < p_.idle_queue_share;
    if (flight_.is_weak(last_.load, p_.weak_step_fraction) && !queue_cleared) {
        descent_ = {};
        return strike(now);
    }
    if (flight_.down) {
        strike_ = {};
    }
    learn_share(flight_, last_.load);
    return true;
}

bool DynrtController::strike(double now) {
    if (!strike_.level) {
        strike_ = {flight_.from, now};
        explain("down step removed less than predicted (one strike)", now);
        return true;
    }
    block_downs(now);
    const int to = std::clamp(std::max(strike_.level, flight_.from), floor_, ceiling_);
    strike_ = {};
    counters_.undos += to != level_;
    level_ = to;
    explain("two down steps did not lower the cost: undone, down steps blocked", now);
    return false;
}

// By area: right after a change of scene nobody knows what else takes time.
int DynrtController::descent_target(double load) const {
    int to = level_ - 1;
    while (to > floor_ && load * to * to / (double(level_) * level_) > p_.descent_target_load) {
        --to;
    }
    return to;
}

void DynrtController::relieve(double now) {
    if (level_ <= floor_) {
        explain("over budget at the floor", now);
        return;
    }
    const bool is_behind = last_.blocked_share >= p_.queue_share;
    const bool urgent = is_behind || last_.load >= p_.interval_load;
    if (now < down_blocked_until_ || (!urgent && over_ < p_.over_windows)) {
        return;
    }
    int to = level_ - 1;
    const char* reason = is_behind ? "queue full (render thread behind)"
                         : urgent  ? "render cost over the interval"
                                   : "render cost over budget";
    if (descent_.armed) {
        descent_.used = true;
        const bool heavy = last_.load >= p_.interval_load || over_ >= p_.over_windows;
        if (const int target = descent_target(last_.load); heavy && target < to) {
            to = target;
            fast_downs_++;
            reason = "fast descent (predicted from area)";
        }
    }
    step(to, reason, now);
}

void DynrtController::consider_up(double length, double now) {
    if (level_ >= ceiling_) {
        return;
    }
    const bool has_room = last_.blocked_share < p_.idle_queue_share &&
                          predict(last_.load, level_, level_ + 1) <= p_.headroom_load;
    headroom_s_ = has_room ? headroom_s_ + length : 0;
    if (headroom_s_ >= p_.headroom_time_s - ROUNDING && now - last_step_at_ >= p_.up_spacing_s &&
        up_blocked_for(level_ + 1, now) <= 0) {
        descent_ = {};
        step(level_ + 1, "headroom", now);
    }
}

void DynrtController::step(int to, const char* reason, double now) {
    begin_step(to, last_.load, now);
    blocked_before_step_ = last_.blocked_share;
    over_ = 0;
    headroom_s_ = 0;
    explain(reason, now);
}
