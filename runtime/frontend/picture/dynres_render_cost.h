// Decides how fine the picture can be while a render thread draws it: from what the game's frames
// cost that thread and the graphics card, and from how long the emulation waited for them. The load
// is the cost of a frame over its period. Otherwise like frontend/picture/dynres_frame_time.h.
#pragma once

#include "frontend/picture/dynres_levels.h"

struct DynrtParams : DynresStepParams {
    double window_s = 0.25;
    double budget_margin = 0.15;  // of the period, that is to stay free
    int over_windows = 2;
    double interval_load = 1.0;  // steps down at once
    double queue_share = 0.05, idle_queue_share = 0.01;
    double guest_slow_factor = 1.03, guest_bound_cost_factor = 0.9;
    double headroom_load = 0.7, headroom_time_s = 3.0, up_spacing_s = 2.0;
    double strike_expiry_s = 2.0;
    double gap_factor = 4.0, gap_hold_s = 1.0;
    double thin_window_share = 0.5;  // of its samples with a frame that was drawn
    double descent_arm_s = 6.0, descent_target_load = 0.78;

    DynrtParams() {
        down_block_first_s = 20;
        down_block_max_s = 320;
        initial_scaled_share = 0.8;
    }
};

struct DynrtSample {
    double period;    // of a guest frame, seconds
    double interval;  // since the last sample
    int frames;       // finished by the render thread meanwhile
    double cost;      // of them
    double blocked;   // that the emulation waited for the thread
    double oversize;  // the part of the cost that is not the game's own frames
    bool discontinuity;
};

class DynrtController : public DynresLevels {
  public:
    struct Window {                     // the last whole one
        double load = 0, own_load = 0;  // with and without what is not the game's own
        double blocked_share = 0, frames_a_second = 0;
        bool guest_bound = false, over = false;
    };

    DynrtController() = default;
    DynrtController(const DynrtParams& params, int floor, int ceiling, int level);

    int sample(const DynrtSample& sample, double now);

    // The scene changes: for a while, stepping down may skip levels.
    void arm_descent();

    double budget() const { return 1 - p_.budget_margin; }
    const Window& window() const { return last_; }
    int over_windows() const { return over_; }
    uint64_t guest_bound_windows() const { return guest_bound_windows_; }
    uint64_t thin_windows() const { return thin_windows_; }
    uint64_t fast_downs() const { return fast_downs_; }
    bool descent_armed() const { return descent_.armed; }

  private:
    void close_window(double now);
    bool judge_step(double now);
    bool strike(double now);
    void follow_descent(double now);
    int descent_target(double load) const;
    void relieve(double now);
    void consider_up(double length, double now);
    void step(int to, const char* reason, double now);
    void drop_window() override;

    DynrtParams p_;
    struct {
        double period = 0, interval = 0, cost = 0, blocked = 0, oversize = 0;
        int samples = 0, frames = 0;
    } open_;
    Window last_;
    int over_ = 0;  // windows in a row
    double headroom_s_ = 0;
    double blocked_before_step_ = 0;
    struct {  // the first of two steps down that gained little
        int level = 0;
        double time = 0;
    } strike_;
    struct {
        bool armed = false, used = false;
        double deadline = 0;  // 0: counts from the next window
    } descent_;
    uint64_t guest_bound_windows_ = 0, thin_windows_ = 0, fast_downs_ = 0;
};
