#include "frontend/picture/dynres_frame_time.h"

// Stepping down helps only where drawing is what takes the time. So each step down says how much it
// expects to gain; one that gains far less is taken back, and further ones wait. Stepping up goes
// one level at a time, after a while with room for it, in a frame with time for the change itself;
// a level that did not last is tried again ever later.

namespace {

constexpr double ROUNDING = 1e-9;

}  // namespace

DynresController::DynresController(const DynresParams& params, int floor, int ceiling, int level)
    : p_(params),
      ceiling_(std::clamp(ceiling, 1, DYNRES_LEVELS - 1)),
      share_(params.initial_scaled_share),
      step_cost_(params.initial_step_cost_s),
      down_block_s_(params.down_block_first_s) {
    floor_ = std::clamp(floor, 1, ceiling_);
    level_ = std::clamp(level, floor_, ceiling_);
    for (Level& one : levels_) {
        one.block_s = params.up_block_first_s;
    }
}

double DynresController::predict(double load, int from, int to) const {
    return load * (1 - share_ + share_ * to * to / (double(from) * from));
}

double DynresController::up_blocked_for(int level, double now) const {
    return level < DYNRES_LEVELS ? std::max(0.0, levels_[size_t(level)].blocked_until - now) : 0;
}

void DynresController::explain(const char* reason, double now) {
    reason_ = reason;
    reason_time_ = now;
}

void DynresController::drop_window() {
    counters_.held_windows += open_.samples > 0;
    open_ = {};
    headroom_s_ = 0;
    up_armed_ = false;
    previous_load_ = -1;
    in_flight_ = false;
}

void DynresController::hold(double now, double seconds) {
    hold_until_ = std::max(hold_until_, now + std::max(seconds, 0.0));
    drop_window();
}

int DynresController::force(int level) {
    forced_ = level > 0 ? std::clamp(level, floor_, ceiling_) : 0;
    if (forced_) {
        level_ = forced_;
        undo_to_ = 0;
    }
    drop_window();
    reason_ = forced_ ? "forced" : "force released";
    return level_;
}

void DynresController::note_step_cost(double seconds) {
    if (seconds > 0) {
        step_cost_ += (seconds - step_cost_) * 0.3;
    }
}

int DynresController::sample(const DynresSample& sample, double now) {
    if (forced_ || sample.period <= 0) {
        return level_;
    }
    if (sample.discontinuity || now < hold_until_) {
        if (sample.discontinuity || open_.samples) {
            drop_window();
        }
        return level_;
    }
    if (sample.interval > sample.period * p_.gap_factor) {
        hold(now, p_.gap_hold_s);
        explain("gap", now);
        return level_;
    }
    const double busy = std::max(sample.busy, 0.0);
    if (up_armed_ && level_ < ceiling_ && sample.period - busy >= step_cost_) {
        step_up(now);
        return level_;
    }
    open_.period += sample.period;
    open_.busy += busy;
    open_.interval += sample.interval;
    open_.samples++;
    open_.late += sample.interval > sample.period * p_.late_factor;
    if (open_.period >= p_.window_s - ROUNDING) {
        close_window(now);
    }
    return level_;
}

void DynresController::close_window(double now) {
    const double load = open_.busy / open_.period, length = open_.period;
    last_ = {load, open_.interval > 0 ? open_.samples / open_.interval : 0, open_.late};
    open_ = {};
    counters_.windows++;
    const double before = previous_load_;
    previous_load_ = load;
    if (in_flight_ && !judge_step(load, now)) {
        return;
    }
    if (undo_to_) {
        if (now >= undo_at_) {
            undo(now);
        }
        return;
    }
    Level& here = levels_[size_t(level_)];
    if (now - here.stepped_up_at >= p_.up_block_forget_s) {
        here.block_s = p_.up_block_first_s;
        here.stepped_up_at = -1e9;
    }
    const bool late = last_.late >= p_.busy_late_frames;
    if ((load >= p_.busy_load && late) ||
        (load > p_.sustained_load && before > p_.sustained_load)) {
        headroom_s_ = 0;
        up_armed_ = false;
        const bool spaced = now - last_down_at_ >= p_.down_spacing_s;
        if (level_ > floor_ && now >= down_blocked_until_ &&
            (spaced || last_.late >= p_.urgent_late_frames)) {
            step_down(load, now);
            explain(late ? "busy with late frames" : "busy for two windows", now);
        }
        return;
    }
    const bool has_room = level_ < ceiling_ && last_.late == 0 &&
                          predict(load, level_, level_ + 1) <= p_.headroom_load;
    headroom_s_ = has_room ? headroom_s_ + length : 0;
    consider_up(now);
}

void DynresController::consider_up(double now) {
    const double spacing = last_was_up_ ? p_.up_spacing_after_up_s : p_.up_spacing_after_down_s;
    up_armed_ = level_ < ceiling_ && headroom_s_ >= p_.headroom_time_s - ROUNDING &&
                now - last_step_at_ >= spacing && now >= levels_[size_t(level_ + 1)].blocked_until;
}

// The first window after a step still holds the change itself. False while that is so.
bool DynresController::judge_step(double load, double now) {
    if (++flight_.windows < 2) {
        return false;
    }
    in_flight_ = false;
    const double expected = flight_.load_before - flight_.expected;
    const bool weak = flight_.down && expected > 0 &&
                      flight_.load_before - load < expected * p_.weak_step_fraction;
    if (!weak) {
        learn_share(load);
        return true;
    }
    if (now - last_weak_step_at_ > p_.down_block_reset_s) {
        down_block_s_ = p_.down_block_first_s;
    }
    last_weak_step_at_ = now;
    down_blocked_until_ = now + down_block_s_;
    down_block_s_ = std::min(2 * down_block_s_, p_.down_block_max_s);
    undo_to_ = flight_.from;
    undo_at_ = now + p_.undo_delay_s;
    explain("down step did not lower the load (not resolution-bound)", now);
    return true;
}

void DynresController::learn_share(double load) {
    const double pixels = double(flight_.to) * flight_.to / (double(flight_.from) * flight_.from);
    if (flight_.load_before > 0.05 && flight_.from != flight_.to) {
        const double measured =
            std::clamp((load / flight_.load_before - 1) / (pixels - 1), 0.1, 0.95);
        share_ += p_.share_rate * (measured - share_);
    }
}

void DynresController::begin_step(int to, bool down, double load) {
    flight_ = {level_, to, 0, down, load, predict(load, level_, to)};
    in_flight_ = true;
    level_ = to;
    last_was_up_ = !down;
    headroom_s_ = 0;
    up_armed_ = false;
    previous_load_ = -1;
}

void DynresController::step_down(double load, double now) {
    int to = level_ - 1;
    while (to > floor_ && predict(load, level_, to) > p_.down_target_load) {
        --to;
    }
    Level& here = levels_[size_t(level_)];
    if (now - here.stepped_up_at < p_.relapse_window_s) {
        here.blocked_until = now + here.block_s;
        here.block_s = std::min(2 * here.block_s, p_.up_block_max_s);
        counters_.relapses++;
    }
    here.stepped_up_at = -1e9;
    begin_step(to, true, load);
    last_step_at_ = last_down_at_ = now;
    counters_.downs++;
}

void DynresController::step_up(double now) {
    begin_step(level_ + 1, false, last_.load);
    levels_[size_t(level_)].stepped_up_at = last_step_at_ = now;
    counters_.ups++;
    explain("headroom", now);
}

void DynresController::undo(double now) {
    const int to = std::clamp(undo_to_, floor_, ceiling_);
    undo_to_ = 0;
    if (to != level_) {
        level_ = to;
        counters_.undos++;
        last_step_at_ = now;
        last_was_up_ = true;
        headroom_s_ = 0;
        up_armed_ = false;
        previous_load_ = -1;
        explain("undo", now);
    }
}
