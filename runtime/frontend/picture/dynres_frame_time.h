// Decides from the time of each frame how fine the picture can be. It knows neither the renderer
// nor the clock: it gets one sample a guest frame and answers with a level, the internal scale to
// use. Load is the busy part of a frame's time. The host (frontend/picture/dynres_host.h) feeds it.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>

constexpr int DYNRES_LEVELS = 33;  // 0 to 32

struct DynresParams {
    double window_s = 0.5;
    double late_factor = 1.1;  // of the frame's period
    double gap_factor = 4.0, gap_hold_s = 1.0;
    double busy_load = 0.9;
    int busy_late_frames = 2;
    double sustained_load = 0.92;  // for two windows
    double down_target_load = 0.8, down_spacing_s = 2.0;
    int urgent_late_frames = 6;  // don't wait for the spacing
    double weak_step_fraction =
        0.3;  // of what was expected: the picture is not what takes the time
    double undo_delay_s = 1.0;
    double down_block_first_s = 30.0, down_block_max_s = 480.0, down_block_reset_s = 300.0;
    double headroom_load = 0.75, headroom_time_s = 3.0;
    double up_spacing_after_up_s = 3.0, up_spacing_after_down_s = 5.0;
    double relapse_window_s = 10.0;
    double up_block_first_s = 10.0, up_block_max_s = 160.0, up_block_forget_s = 60.0;
    double initial_scaled_share = 0.6, share_rate = 0.3;
    double initial_step_cost_s = 0.004;
};

struct DynresSample {
    double period;    // of a guest frame, seconds
    double interval;  // since the last sample
    double busy;      // of it
    bool discontinuity;
};

class DynresController {
  public:
    struct Counters {
        uint64_t downs, ups, undos, relapses, windows, held_windows;
    };
    struct Window {  // the last whole one
        double load = 0, frames_a_second = 0;
        int late = 0;
    };

    DynresController() = default;
    DynresController(const DynresParams& params, int floor, int ceiling, int level);

    // Times are seconds on any steady clock.
    int sample(const DynresSample& sample, double now);
    void hold(double now, double seconds);  // nothing is measured or changed for so long
    int force(int level);                   // 0: released
    void note_step_cost(double seconds);

    int level() const { return level_; }
    int floor() const { return floor_; }
    int ceiling() const { return ceiling_; }
    int forced() const { return forced_; }
    double scaled_share() const { return share_; }
    double step_cost() const { return step_cost_; }
    const Window& window() const { return last_; }
    const Counters& counters() const { return counters_; }
    const char* reason() const { return reason_; }
    double reason_time() const { return reason_time_; }
    double held_for(double now) const { return std::max(0.0, hold_until_ - now); }
    double down_blocked_for(double now) const { return std::max(0.0, down_blocked_until_ - now); }
    double up_blocked_for(int level, double now) const;

  private:
    struct Level {
        double stepped_up_at = -1e9;
        double blocked_until = 0, block_s = 0;
    };
    struct Flight {  // a step whose effect is being measured
        int from = 0, to = 0;
        int windows = 0;
        bool down = false;
        double load_before = 0, expected = 0;
    };

    double predict(double load, int from, int to) const;
    void close_window(double now);
    bool judge_step(double load, double now);
    void learn_share(double load);
    void consider_up(double now);
    void step_down(double load, double now);
    void step_up(double now);
    void undo(double now);
    void begin_step(int to, bool down, double load);
    void drop_window();
    void explain(const char* reason, double now);

    DynresParams p_;
    int floor_ = 1, ceiling_ = 1, level_ = 1, forced_ = 0;
    double share_ = 0;  // of the load that grows with the number of pixels
    double step_cost_ = 0;

    struct {
        double period = 0, busy = 0, interval = 0;
        int samples = 0, late = 0;
    } open_;
    Window last_;
    double previous_load_ = -1;
    double headroom_s_ = 0;
    bool up_armed_ = false;
    double hold_until_ = 0;
    double last_step_at_ = -1e9, last_down_at_ = -1e9;
    bool last_was_up_ = false;
    std::array<Level, DYNRES_LEVELS> levels_;
    double down_blocked_until_ = 0, down_block_s_ = 0, last_weak_step_at_ = -1e9;
    bool in_flight_ = false;
    Flight flight_;
    int undo_to_ = 0;
    double undo_at_ = 0;
    Counters counters_ = {};
    const char* reason_ = "start";
    double reason_time_ = 0;
};
