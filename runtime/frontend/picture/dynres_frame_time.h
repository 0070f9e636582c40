// Decides from the time of each frame how fine the picture can be. It knows neither the renderer
// nor the clock: it gets one sample a guest frame and answers with a level. Load is the busy part
// of a frame's time. The host (frontend/picture/dynres_host.h) feeds it while the emulation draws
// by itself.
#pragma once

#include "frontend/picture/dynres_levels.h"

struct DynresParams : DynresStepParams {
    double window_s = 0.5;
    double late_factor = 1.1;  // of the frame's period
    double gap_factor = 4.0, gap_hold_s = 1.0;
    double busy_load = 0.9;
    int busy_late_frames = 2;
    double sustained_load = 0.92;  // for two windows
    double down_target_load = 0.8, down_spacing_s = 2.0;
    int urgent_late_frames = 6;  // don't wait for the spacing
    double undo_delay_s = 1.0;
    double headroom_load = 0.75, headroom_time_s = 3.0;
    double up_spacing_after_up_s = 3.0, up_spacing_after_down_s = 5.0;
    double initial_step_cost_s = 0.004;
};

struct DynresSample {
    double period;    // of a guest frame, seconds
    double interval;  // since the last sample
    double busy;      // of it
    bool discontinuity;
};

class DynresController : public DynresLevels {
  public:
    struct Window {  // the last whole one
        double load = 0, frames_a_second = 0;
        int late = 0;
    };

    DynresController() = default;
    DynresController(const DynresParams& params, int floor, int ceiling, int level);

    int sample(const DynresSample& sample, double now);
    void note_step_cost(double seconds);

    double step_cost() const { return step_cost_; }
    const Window& window() const { return last_; }

  private:
    void close_window(double now);
    bool judge_step(double load, double now);
    void consider_up(double now);
    void step_down(double load, double now);
    void step_up(double now);
    void undo(double now);
    void forget_room();
    void drop_window() override;

    DynresParams p_;
    double step_cost_ = 0;

    struct {
        double period = 0, busy = 0, interval = 0;
        int samples = 0, late = 0;
    } open_;
    Window last_;
    bool was_long_ = false;  // the last frame that counted
    double previous_load_ = -1;
    double headroom_s_ = 0;
    bool up_armed_ = false;
    bool last_was_up_ = false;
    int undo_to_ = 0;
    double undo_at_ = 0;
};
