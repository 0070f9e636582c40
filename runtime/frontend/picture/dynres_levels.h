// What both ways to decide how fine the picture can be have in common: the levels, what a step is
// expected to change, and what became of earlier steps. A level is the internal scale to use. Times
// are seconds on any steady clock.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>

constexpr int DYNRES_LEVELS = 33;  // 0 to 32

struct DynresStepParams {
    double weak_step_fraction =
        0.3;  // of what was expected: the picture is not what takes the time
    double down_block_first_s = 30.0, down_block_max_s = 480.0, down_block_reset_s = 300.0;
    double relapse_window_s = 10.0;
    double up_block_first_s = 10.0, up_block_max_s = 160.0, up_block_forget_s = 60.0;
    double initial_scaled_share = 0.6, share_rate = 0.3;
};

class DynresLevels {
  public:
    struct Counters {
        uint64_t downs, ups, undos, relapses, windows, held_windows;
    };

    void hold(double now, double seconds);  // nothing is measured or changed for so long
    int force(int level);                   // 0: released

    int level() const { return level_; }
    int floor() const { return floor_; }
    int ceiling() const { return ceiling_; }
    int forced() const { return forced_; }
    double scaled_share() const { return share_; }
    const Counters& counters() const { return counters_; }
    const char* reason() const { return reason_; }
    double reason_time() const { return reason_time_; }
    double held_for(double now) const { return std::max(0.0, hold_until_ - now); }
    double down_blocked_for(double now) const { return std::max(0.0, down_blocked_until_ - now); }
    double up_blocked_for(int level, double now) const;

  protected:
    DynresLevels() = default;
    DynresLevels(const DynresStepParams& params, int floor, int ceiling, int level);
    DynresLevels(const DynresLevels&) = default;
    DynresLevels& operator=(const DynresLevels&) = default;
    virtual ~DynresLevels() = default;

    // What was measured so far says nothing about what comes. Also forgets the step in flight.
    virtual void drop_window() = 0;

    double predict(double load, int from, int to) const;
    void explain(const char* reason, double now);

    // A step whose effect is being measured.
    struct Flight {
        int from = 0, to = 0;
        int windows = 0;
        bool down = false;
        double load_before = 0, expected = 0;

        // Whether stepping down has gained far less than expected.
        bool is_weak(double load, double least_fraction) const;
    };
    void begin_step(int to, double load, double now);
    void learn_share(const Flight& flight, double load);
    void block_downs(double now);
    void forget_old_relapse(double now);  // once a level has lasted

    int floor_ = 1, ceiling_ = 1, level_ = 1, forced_ = 0;
    double hold_until_ = 0;
    double last_step_at_ = -1e9, last_down_at_ = -1e9;
    double down_blocked_until_ = 0;
    bool in_flight_ = false;
    Flight flight_;
    Counters counters_ = {};

  private:
    struct Level {
        double stepped_up_at = -1e9;
        double blocked_until = 0, block_s = 0;
    };

    DynresStepParams step_;
    double share_ = 0;  // of the load that grows with the number of pixels
    std::array<Level, DYNRES_LEVELS> levels_;
    double down_block_s_ = 0, last_weak_step_at_ = -1e9;
    const char* reason_ = "start";
    double reason_time_ = 0;
};
