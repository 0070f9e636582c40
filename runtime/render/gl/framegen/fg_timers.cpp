#include "render/gl/framegen/fg_timers.h"

#include <algorithm>
#include <cstdint>

#include "render/gl/framegen/fg_state.h"
#include "render/gl/gl_frame_costs.h"
#include "render/gl/gl_gpu_timer.h"
#include "render/render_thread.h"

static struct {
    bool timed = false;
    uint64_t start_ns = 0, waited_ns = 0;
    GlGpuTimer<4, 1> timer;
} picture;

void fg_picture_begins() {
    gl_frame_pause();
    picture.timed = picture.timer.begin();
    picture.start_ns = rt_now_ns();
    picture.waited_ns = gl_waited_ns();
}

uint64_t fg_picture_ends() {
    const uint64_t passed = rt_now_ns() - picture.start_ns;
    const uint64_t cpu_ns = passed - std::min(passed, gl_waited_ns() - picture.waited_ns);
    if (picture.timed) {
        picture.timer.end(cpu_ns);
    }
    gl_frame_resume(cpu_ns);
    return cpu_ns;
}

void fg_collect_picture_costs() {
    fg.cost.clamp_outliers = fg.reprojects;
    picture.timer.collect([](uint64_t cpu_ns, uint64_t gpu_ns) {
        const uint64_t cost_ns = std::max(cpu_ns, gpu_ns);
        fg_cost_add(fg.cost, fg_seconds(cost_ns), fg.budget);
        fg.status.generated_cpu_ms = fg_seconds(cpu_ns) * 1000;
        fg.status.generated_gpu_ms = fg_seconds(gpu_ns) * 1000;
        fg.status.counts.cost_ns += cost_ns;
        ++fg.status.counts.cost_samples;
    });
    fg.generated_cost = fg.cost.estimate;
}

void fg_forget_timers() {
    picture = {};
}
