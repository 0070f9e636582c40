#include "frontend/picture/dynres_frame_time.h"

#include <utility>

// Stepping down helps only where drawing is what takes the time. So each step down says how much it
// expects to gain; one that gains far less is taken back, and further ones wait. Stepping up goes
// one level at a time, after a while with room for it, in a frame with time for the change itself;
// a level that did not last is tried again ever later.

namespace {

constexpr double ROUNDING = 1e-9;

}  // namespace

DynresController::DynresController(const DynresParams& params, int floor, int ceiling, int level)
    : DynresLevels(params, floor, ceiling, level),
      p_(params),
      step_cost_(params.initial_step_cost_s) {}

void DynresController::forget_room() {
    headroom_s_ = 0;
    up_armed_ = false;
    previous_load_ = -1;
}

void DynresController::drop_window() {
    counters_.held_windows += open_.samples > 0;
    open_ = {};
    forget_room();
    in_flight_ = false;
    undo_to_ = forced_ ? 0 : undo_to_;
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
    // A single frame like that is a hitch. Where they go on, the picture is that heavy.
    const bool is_long = sample.interval > sample.period * p_.gap_factor;
    if (is_long && !std::exchange(was_long_, true)) {
        hold(now, p_.gap_hold_s);
        explain("gap", now);
        return level_;
    }
    was_long_ = is_long;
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
    forget_old_relapse(now);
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
                now - last_step_at_ >= spacing && up_blocked_for(level_ + 1, now) <= 0;
}

// The first window after a step still holds the change itself. False while that is so.
bool DynresController::judge_step(double load, double now) {
    if (++flight_.windows < 2) {
        return false;
    }
    in_flight_ = false;
    if (!flight_.is_weak(load, p_.weak_step_fraction)) {
        learn_share(flight_, load);
        return true;
    }
    block_downs(now);
    undo_to_ = flight_.from;
    undo_at_ = now + p_.undo_delay_s;
    explain("down step did not lower the load (not resolution-bound)", now);
    return true;
}

void DynresController::step_down(double load, double now) {
    int to = level_ - 1;
    while (to > floor_ && predict(load, level_, to) > p_.down_target_load) {
        --to;
    }
    begin_step(to, load, now);
    last_was_up_ = false;
    forget_room();
}

void DynresController::step_up(double now) {
    begin_step(level_ + 1, last_.load, now);
    last_was_up_ = true;
    forget_room();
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
        forget_room();
        explain("undo", now);
    }
}
