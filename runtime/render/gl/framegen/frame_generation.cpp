#include "render/gl/framegen/frame_generation.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "core/cpu/gte_origins.h"
#include "render/gl/framegen/fg_capture.h"
#include "render/gl/framegen/fg_frames.h"
#include "render/gl/framegen/fg_pictures.h"
#include "render/gl/framegen/fg_state.h"
#include "render/gl/framegen/fg_warp.h"
#include "render/gl/gl_state.h"
#include "render/hw_operations.h"
#include "render/render_thread.h"
#include "support/c_results.h"

FgState fg;

namespace {

constexpr FgBreaker REDRAW_BREAKER = {0.5, 8, 2}, REPROJECTION_BREAKER = {0.1, 1, 1};

FgPacer pacer;  // the emulation thread's

// Pictures need two new frames after this.
void restart() {
    fg_end_plan();
    fg_forget_frames();
    if (fg.enabled && rt_running() && gte_fg_source_set(1)) {
        fg_capture_start();
    } else {
        fg_capture_stop();
        gte_fg_source_set(0);
    }
}

}  // namespace

// ---- Settings -----------------------------------------------------------------------------------

void gl_renderer_set_frame_generation(int on) {
    hw_take_back("frame_generation");
    const char* forced = std::getenv("PSX_FRAME_GEN_FORCE");
    fg.forced = forced && forced[0] == '1';
    fg.enabled = on && gl_state.context;
    restart();
    if (!fg.enabled) {
        fg_drop_surface();
        fg_forget_pixels();
    }
}

int gl_renderer_frame_generation() {
    return fg.enabled;
}

void gl_renderer_set_frame_generation_method(int method) {
    const bool reprojects = method == FRAME_GENERATION_REPROJECTION;
    hw_take_back("frame_generation_method");
    if (reprojects != fg.reprojects) {
        fg.reprojects = reprojects;
        restart();
        fg_forget_pixels();
    }
}

int gl_renderer_frame_generation_method() {
    return fg.reprojects ? FRAME_GENERATION_REPROJECTION : FRAME_GENERATION_REDRAW;
}

void fg_end() {
    fg.enabled = false;
    restart();
    fg_drop_surface();
    fg_forget_pixels();
    fg_forget_timers();
}

// ---- What the frontend says ---------------------------------------------------------------------

void gl_renderer_frame_gen_configure(double refresh_hz, double guest_hz) {
    fg.refresh_hz = refresh_hz;
    if (guest_hz > 1) {
        fg.guest_hz = guest_hz;
    }
}

void gl_renderer_frame_gen_hold(int over_budget, double seconds) {
    constexpr double USUAL = 0.1, MOST_FOR_REPROJECTION = 0.05;
    if (!fg.enabled || (over_budget && fg.reprojects)) {
        return;
    }
    seconds = seconds > 0 ? seconds : USUAL;
    if (fg.reprojects) {
        seconds = std::min(seconds, MOST_FOR_REPROJECTION);
    }
    fg.hold_reason = over_budget ? "dynres over budget" : "dynres stepped down";
    fg.held_until_ns = std::max(fg.held_until_ns.load(), rt_now_ns() + uint64_t(seconds * 1e9));
}

void fg_guest_frame_ended() {
    if (!fg.enabled) {
        return;
    }
    const double rate = fg.guest_hz;
    if (rate > 1 && fg_pace_note(pacer, fg_seconds(rt_now_ns()), 1 / rate, 2 / rate)) {
        fg.guest_late = true;
    }
}

void fg_interrupt() {
    if (fg.enabled) {
        fg_end_plan();
        fg_capture_missed();
        fg_forget_frames();
    }
}

// ---- Failures -----------------------------------------------------------------------------------

void fg_set_up_breaker() {
    if (fg.breaker.initial_backoff == 0 || fg.breaker_reprojects != fg.reprojects) {
        fg.breaker_reprojects = fg.reprojects;
        fg.breaker = fg.reprojects ? REPROJECTION_BREAKER : REDRAW_BREAKER;
    }
}

void fg_trip(const char* reason) {
    fg_set_up_breaker();
    ++(reason[0] == 'g' ? fg.status.counts.trips_late : fg.status.counts.trips_stalled);
    const double now = fg_seconds(rt_now_ns());
    fg_breaker_trip(fg.breaker, reason, now);
    const FgPlan* plan = fg_running_plan();
    fg_ceiling_trip(fg.ceiling, plan ? plan->pictures : fg.status.last_planned, now);
}

// ---- What there is to tell ----------------------------------------------------------------------

double gl_renderer_frame_gen_real_share() {
    constexpr double ALL = 0.85, LEAST = 0.35, CONSOLE_HZ = 59.94;
    const int vblanks = fg.vblanks_per_frame;
    const double rate = fg.guest_hz, cost = fg.generated_cost;
    if (!fg.enabled || !rt_running() || vblanks < 2 || cost <= 0) {
        return 1;
    }
    const double interval = vblanks / (rate > 1 ? rate : CONSOLE_HZ);
    const int slots = fg_slots(interval, fg.refresh_hz);
    if (slots < 2) {
        return 1;
    }
    const double pictures = (cost + fg.swap_cost) * (slots - 1);
    return std::clamp((ALL * interval - pictures) / interval, LEAST, 1.0);
}

void gl_renderer_frame_gen_counts(uint64_t* generated, uint64_t* real) {
    set_result(generated, fg.generated.load());
    set_result(real, fg.real.load());
}
