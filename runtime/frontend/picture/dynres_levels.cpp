#include "frontend/picture/dynres_levels.h"

DynresLevels::DynresLevels(const DynresStepParams& params, int floor, int ceiling, int level)
    : ceiling_(std::clamp(ceiling, 1, DYNRES_LEVELS - 1)),
      step_(params),
      share_(params.initial_scaled_share),
      down_block_s_(params.down_block_first_s) {
    floor_ = std::clamp(floor, 1, ceiling_);
    level_ = std::clamp(level, floor_, ceiling_);
    for (Level& one : levels_) {
        one.block_s = params.up_block_first_s;
    }
}

double DynresLevels::predict(double load, int from, int to) const {
    return load * (1 - share_ + share_ * to * to / (double(from) * from));
}

double DynresLevels::up_blocked_for(int level, double now) const {
    return level < DYNRES_LEVELS ? std::max(0.0, levels_[size_t(level)].blocked_until - now) : 0;
}

void DynresLevels::explain(const char* reason, double now) {
    reason_ = reason;
    reason_time_ = now;
}

void DynresLevels::hold(double now, double seconds) {
    hold_until_ = std::max(hold_until_, now + std::max(seconds, 0.0));
    drop_window();
}

int DynresLevels::force(int level) {
    forced_ = level > 0 ? std::clamp(level, floor_, ceiling_) : 0;
    level_ = forced_ ? forced_ : level_;
    drop_window();
    reason_ = forced_ ? "forced" : "force released";
    return level_;
}

// ---- Steps ------------------------------------------------------------------------------------

bool DynresLevels::Flight::is_weak(double load, double least_fraction) const {
    const double gain = load_before - expected;
    return down && gain > 0 && load_before - load < gain * least_fraction;
}

void DynresLevels::begin_step(int to, double load, double now) {
    const bool down = to < level_;
    flight_ = {level_, to, 0, down, load, predict(load, level_, to)};
    in_flight_ = true;
    last_step_at_ = now;
    if (down) {
        Level& here = levels_[size_t(level_)];
        if (now - here.stepped_up_at < step_.relapse_window_s) {
            here.blocked_until = now + here.block_s;
            here.block_s = std::min(2 * here.block_s, step_.up_block_max_s);
            counters_.relapses++;
        }
        here.stepped_up_at = -1e9;
        last_down_at_ = now;
        counters_.downs++;
    } else {
        levels_[size_t(to)].stepped_up_at = now;
        counters_.ups++;
    }
    level_ = to;
}

void DynresLevels::learn_share(const Flight& flight, double load) {
    const double pixels = double(flight.to) * flight.to / (double(flight.from) * flight.from);
    if (flight.load_before > 0.05 && flight.from != flight.to) {
        const double measured =
            std::clamp((load / flight.load_before - 1) / (pixels - 1), 0.1, 0.95);
        share_ += step_.share_rate * (measured - share_);
    }
}

void DynresLevels::block_downs(double now) {
    if (now - last_weak_step_at_ > step_.down_block_reset_s) {
        down_block_s_ = step_.down_block_first_s;
    }
    last_weak_step_at_ = now;
    down_blocked_until_ = now + down_block_s_;
    down_block_s_ = std::min(2 * down_block_s_, step_.down_block_max_s);
}

void DynresLevels::forget_old_relapse(double now) {
    Level& here = levels_[size_t(level_)];
    if (now - here.stepped_up_at >= step_.up_block_forget_s) {
        here.block_s = step_.up_block_first_s;
        here.stepped_up_at = -1e9;
    }
}
