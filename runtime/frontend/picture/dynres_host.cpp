#include "frontend/picture/dynres_host.h"

#include <SDL3/SDL.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <memory>
#include <utility>

#include "core/code/function_trace.h"
#include "frontend/frame_pacing.h"
#include "frontend/frame_step.h"
#include "frontend/host_output.h"
#include "frontend/picture/dynres_frame_time.h"
#include "frontend/picture/internal_resolution.h"
#include "gpu/mdec.h"
#include "gpu/renderer_table.h"
#include "gpu/scanout.h"
#include "render/gl/framegen/frame_generation.h"
#include "render/gl/gl_scale_change.h"
#include "render/render_thread.h"
#include "settings/settings.h"
#include "support/c_results.h"
#include "support/environment.h"
#include "support/json_text.h"

namespace {

constexpr uint64_t FILM_IS_RUNNING = 2;  // frames since the movie decoder's last picture
constexpr double LOAD_HOLD_S = 1, ENTRY_HOLD_S = 5;
constexpr double FRAME_GENERATION_HOLD_S = 0.25;

struct Clock {
    uint64_t ticks = 0, swap_ticks = 0, paced_ticks = 0;
    uint64_t thread_ns = 0;  // that the render thread has worked
};

struct State {
    bool enabled = false;
    DynresController controller;
    std::unique_ptr<FILE, int (*)(FILE*)> trace{nullptr, std::fclose};
    const char* hold_reason = "";
    double start = 0;
    Clock before;
    uint64_t step_ticks = 0;  // spent on changing the scale since the last frame
    double load_hold = 0;
    bool game_started = false;
    int window_width = 0, window_height = 0;
    double last_interval_ms = 0;
} s;

double seconds(uint64_t ticks) {
    return double(ticks) / double(SDL_GetPerformanceFrequency());
}

double now() {
    return seconds(SDL_GetPerformanceCounter());
}

void trace_decision(const DynresController::Window& window) {
    const DynresController& controller = s.controller;
    const double at = now();
    std::fprintf(s.trace.get(), "%.3f,%d,%.3f,%d,%.2f,%s\n", at - s.start, controller.level(),
                 window.load, window.late, window.frames_a_second,
                 controller.reason_time() == at ? controller.reason() : "");
    std::fflush(s.trace.get());
}

void apply_level(int level) {
    GlDynresStats stats;
    gl_renderer_dynres_stats(&stats);
    if (level == stats.level) {
        return;
    }
    const uint64_t start = SDL_GetPerformanceCounter();
    const bool changed = gl_renderer_step_internal_scale_now(level) != 0;
    const uint64_t ticks = SDL_GetPerformanceCounter() - start;
    s.step_ticks += ticks;
    if (changed) {
        s.controller.note_step_cost(seconds(ticks));
        if (level < stats.level) {  // pictures between frames come after the frames themselves
            gl_renderer_frame_gen_hold(0, FRAME_GENERATION_HOLD_S);
        }
        if (s.trace) {
            std::fprintf(s.trace.get(), "%.3f,%d,,,,step %d->%d %.2f ms interval %.2f ms\n",
                         now() - s.start, level, stats.level, level, seconds(ticks) * 1000,
                         s.last_interval_ms);
        }
    }
}

// Asked for by itself, or as the resolution "auto".
bool is_wanted() {
    return g_settings_sources.environment.video.dynamic_resolution.value_or(
        g_settings.video.dynamic_resolution || requested_internal_resolution() == RESOLUTION_AUTO);
}

int lowest_scale(int ceiling) {
    int code = g_settings.video.dynamic_resolution_min;
    const int wanted = requested_internal_resolution();
    if (code == RESOLUTION_DISPLAY && wanted != RESOLUTION_NOT_GIVEN) {
        code = wanted;
    }
    const int scale = psx_resolve_internal_scale_ss_cap(
        code, internal_reference_lines(), match_display_px_h(g_host_output.window), ceiling, 1000,
        g_settings.video.match_display_max_lines);
    return std::clamp(scale, 1, ceiling);
}

// ---- Each frame -------------------------------------------------------------------------------

struct Measured {
    double interval, busy;
};

// What is left of a frame's time when all waiting is taken away.
Measured measure() {
    GlHostLedger ledger;
    gl_renderer_host_ledger(&ledger);
    const Clock clock = {SDL_GetPerformanceCounter(), ledger.swap_ticks, g_frame_pacer.waited,
                         rt_get_stats().busy_ns};
    const Clock before = std::exchange(s.before, clock);
    if (!before.ticks) {
        return {0, 0};
    }
    const uint64_t interval = clock.ticks - before.ticks;
    const uint64_t swapped = clock.swap_ticks - before.swap_ticks;
    if (clock.thread_ns > before.thread_ns) {  // then its time is what a finer picture costs
        const double worked = double(clock.thread_ns - before.thread_ns) / 1e9 - seconds(swapped);
        s.step_ticks = 0;
        return {seconds(interval), std::max(worked, 0.0)};
    }
    const uint64_t waited =
        swapped + (clock.paced_ticks - before.paced_ticks) + std::exchange(s.step_ticks, 0);
    return {seconds(interval), seconds(interval > waited ? interval - waited : 0)};
}

struct Hold {
    const char* reason = "";
    double time = 0;
    bool exclude = false;  // this frame says nothing
};

Hold reason_to_hold() {
    GpuDisplayInfo display;
    gpu_get_display_info(&display);
    const bool started = fntrace_is_game_started() != 0;
    const bool entered = started && !std::exchange(s.game_started, started);
    Hold hold;
    if (display.depth24 || display.blanked || mdec_recently_active(FILM_IS_RUNNING)) {
        hold = {"FMV or no display", 1, true};
    } else if (psx_presentation_fast_forward()) {
        hold = {"fast-forward", 1, true};
    } else if (!started) {
        hold = {"boot", 0, true};
    } else if (entered) {
        hold = {"game entry", ENTRY_HOLD_S, false};
    }
    int width = 0, height = 0;
    SDL_GetWindowSizeInPixels(g_host_output.window, &width, &height);
    const int old_width = std::exchange(s.window_width, width);
    const int old_height = std::exchange(s.window_height, height);
    if (old_width && (width != old_width || height != old_height)) {
        hold = {"window resize", 1, hold.exclude};
    }
    if (const double load = std::exchange(s.load_hold, 0)) {
        hold = {"savestate load", std::max(hold.time, load), hold.exclude};
    }
    return hold;
}

}  // namespace

void dynres_setup() {
    s = {};
    if (g_host_output.renderer != RENDERER_OPENGL) {
        return;
    }
    gl_renderer_set_dynamic_resolution(is_wanted());
    const int ceiling = gl_renderer_dynamic_resolution_ceiling();
    if (ceiling <= 1) {
        if (is_wanted() && gl_renderer_internal_scale_live_capable()) {
            std::puts(
                "tessarune: dynamic resolution off: the internal scale is fixed here (1x, the "
                "high-resolution window, or dual raster)");
        }
        return;
    }
    const int floor = lowest_scale(ceiling);
    s.controller = DynresController({}, floor, ceiling, ceiling);
    s.enabled = floor < ceiling;
    s.start = now();
    if (const auto level = environment_integer("PSX_DYNRES_FORCE"); level && *level > 0) {
        s.enabled = true;
        apply_level(s.controller.force(*level));
    }
    if (const char* path = std::getenv("PSX_DYNRES_TRACE"); path && *path) {
        s.trace.reset(std::fopen(path, "we"));
        if (s.trace) {
            std::fputs("t_s,level,load,late,vblank_hz,decision\n", s.trace.get());
        }
    }
    const int lines = internal_reference_lines();
    std::printf("tessarune: dynamic resolution %s: %dx..%dx (%d..%d lines)\n",
                s.enabled ? "on" : "inert (floor = ceiling)", floor, ceiling, floor * lines,
                ceiling * lines);
}

void dynres_step() {
    if (!s.enabled) {
        return;
    }
    const Measured time = measure();
    if (time.interval <= 0) {
        return;
    }
    s.last_interval_ms = time.interval * 1000;
    const double at = now();
    const Hold hold = reason_to_hold();
    if (*hold.reason || s.controller.held_for(at) <= 0) {
        s.hold_reason = hold.reason;
    }
    if (hold.time > 0) {
        s.controller.hold(at, hold.time);
    }
    const uint64_t windows = s.controller.counters().windows;
    const int level = s.controller.sample(
        {pacing_period_ms() / 1000, time.interval, time.busy, hold.exclude}, at);
    if (s.trace && s.controller.counters().windows != windows) {
        trace_decision(s.controller.window());
    }
    apply_level(level);
}

void dynres_settle() {
    s.load_hold = LOAD_HOLD_S;
    s.before = {};
}

int psx_dynres_force(int level) {
    if (!s.enabled) {
        return -1;
    }
    apply_level(s.controller.force(level));
    return s.controller.level();
}

void psx_dynres_summary(int* enabled, int* level, int* floor, int* ceiling) {
    GlDynresStats stats;
    gl_renderer_dynres_stats(&stats);
    set_result(enabled, s.enabled);
    set_result(level, stats.level);
    set_result(floor, s.enabled ? s.controller.floor() : 0);
    set_result(ceiling, stats.ceiling);
}

int psx_dynres_status_json(char* text, size_t size) {
    GlDynresStats stats;
    gl_renderer_dynres_stats(&stats);
    const DynresController& c = s.controller;
    const DynresController::Counters& n = c.counters();
    const double at = now();
    const auto count = [](uint64_t value) { return static_cast<unsigned long long>(value); };
    JsonBuffer json(text, size);
    json.format(
        "\"enabled\":%d,\"requested\":%d,\"ceiling\":%d,\"floor\":%d,\"level\":%d,"
        "\"internal_lines\":%d,\"forced\":%d,\"load\":%.3f,\"late\":%d,\"vblank_hz\":%.2f,"
        "\"scaled_share\":%.3f,",
        s.enabled, is_wanted(), stats.ceiling, s.enabled ? c.floor() : 0, stats.level,
        stats.level * internal_reference_lines(), c.forced(), c.window().load, c.window().late,
        c.window().frames_a_second, c.scaled_share());
    json.format("\"hold\":\"%s\",\"hold_s\":%.2f,\"last_reason\":\"%s\",", s.hold_reason,
                c.held_for(at), c.reason());
    json.format(
        "\"downs\":%llu,\"ups\":%llu,\"undos\":%llu,\"relapses\":%llu,\"windows\":%llu,"
        "\"held_windows\":%llu,\"steps\":%llu,\"refused\":%llu,",
        count(n.downs), count(n.ups), count(n.undos), count(n.relapses), count(n.windows),
        count(n.held_windows), count(stats.steps), count(stats.refused));
    json.format(
        "\"last_from\":%d,\"last_to\":%d,\"last_ms\":%.3f,\"last_interval_ms\":%.3f,"
        "\"last_prep_ms\":%.3f,\"last_rects_ms\":%.3f,\"hr_reallocs\":%llu,\"step_cost_ms\":%.3f,"
        "\"down_blocked_s\":%.1f,\"up_blocked\":{",
        stats.from, stats.to, stats.total_ms, s.last_interval_ms, stats.drain_ms, stats.rescale_ms,
        count(stats.reallocations), c.step_cost() * 1000, c.down_blocked_for(at));
    const char* separator = "";
    for (int level = c.floor(); level <= c.ceiling(); ++level) {
        if (const double blocked = c.up_blocked_for(level, at)) {
            json.format("%s\"%d\":%.1f", std::exchange(separator, ","), level, blocked);
        }
    }
    json.text("}");
    return int(json.length());
}
