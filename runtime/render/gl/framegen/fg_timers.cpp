#include "render/gl/framegen/fg_timers.h"

#include <algorithm>
#include <cstdint>

#include "render/gl/framegen/fg_state.h"
#include "render/gl/gl_scale_change.h"
#include "render/gl/gl_state.h"
#include "render/render_thread.h"
#include "support/environment.h"

namespace {

EnvSwitch s_gpu_timer("PSX_DYNRES_GPU_TIMER", EnvRule::ON_UNLESS_0);

// The card answers a little later. So several pieces of work are under way, each in parts, because
// it measures only one thing at a time.
template <int COUNT, int PARTS>
class GpuTimer {
  public:
    // Must be ended. False: there is no room, or no timer.
    bool begin() {
        if (!s_gpu_timer.on() || issued_ - read_ == COUNT) {
            return false;
        }
        if (!queries_[0][0]) {
            gl.GenQueries(COUNT * PARTS, queries_[0]);
        }
        parts_[issued_ % COUNT] = 0;
        resume();
        return true;
    }
    void pause() { gl.EndQuery(GL_TIME_ELAPSED); }
    // False: too many parts.
    bool resume() {
        int& parts = parts_[issued_ % COUNT];
        const bool fits = parts < PARTS;
        parts += fits;
        gl.BeginQuery(GL_TIME_ELAPSED, queries_[issued_ % COUNT][parts - 1]);
        return fits;
    }
    void end(uint64_t cpu_ns) {
        pause();
        cpu_ns_[issued_++ % COUNT] = cpu_ns;
    }
    // Calls visit(cpu_ns, gpu_ns) for all that is known by now.
    template <typename Visit>
    void collect(Visit&& visit) {
        for (; read_ != issued_; ++read_) {
            const GLuint* queries = queries_[read_ % COUNT];
            const int parts = parts_[read_ % COUNT];
            GLint ready = 0;
            gl.GetQueryObjectiv(queries[parts - 1], GL_QUERY_RESULT_AVAILABLE, &ready);
            if (!ready) {
                return;
            }
            GLuint64 sum = 0;
            for (int i = 0; i < parts; ++i) {
                GLuint64 part = 0;
                gl.GetQueryObjectui64v(queries[i], GL_QUERY_RESULT, &part);
                sum += part;
            }
            visit(cpu_ns_[read_ % COUNT], uint64_t(sum));
        }
    }

  private:
    GLuint queries_[COUNT][PARTS] = {};
    int parts_[COUNT] = {};
    uint64_t cpu_ns_[COUNT] = {};
    uint32_t issued_ = 0, read_ = 0;
};

// Time that is not spent on drawing, since the start.
uint64_t waited_ns() {
    GlHostLedger swaps;
    gl_renderer_host_ledger(&swaps);
    return rt_render_idle_ns() +
           uint64_t(double(swaps.swap_ticks) * 1e9 / double(SDL_GetPerformanceFrequency()));
}

struct Frame {
    bool open = false, broken = false, timed = false;
    uint64_t start_ns = 0, waited_ns = 0;
    uint64_t pictures_ns = 0;  // spent on pictures meanwhile
    double cost = 0, gpu_cost = 0;
};

struct Picture {
    bool timed = false;
    uint64_t start_ns = 0, waited_ns = 0;
};

struct {
    Frame frame;
    Picture picture;
    GpuTimer<8, 4> frames;
    GpuTimer<4, 1> pictures;
} timers;

void average(double& mean, double sample) {
    mean = mean > 0 ? 0.9 * mean + 0.1 * sample : sample;
}

// Games draw little by little, and the card's clock runs on while it waits for more. So only the
// thread's own time counts; a card that has too much to do holds the thread up.
void add_frame(uint64_t cpu_ns, uint64_t gpu_ns) {
    average(timers.frame.cost, fg_seconds(cpu_ns));
    average(timers.frame.gpu_cost, fg_seconds(gpu_ns));
}

}  // namespace

void fg_frame_work() {
    Frame& frame = timers.frame;
    if (!frame.open) {
        frame.open = true;
        frame.broken = false;
        frame.pictures_ns = 0;
        frame.start_ns = rt_now_ns();
        frame.waited_ns = waited_ns();
        frame.timed = timers.frames.begin();
    }
}

void fg_frame_done() {
    Frame& frame = timers.frame;
    if (!frame.open) {
        return;
    }
    frame.open = false;
    const uint64_t passed = rt_now_ns() - frame.start_ns;
    const uint64_t other = waited_ns() - frame.waited_ns + frame.pictures_ns;
    const uint64_t cpu_ns = passed - std::min(passed, other);
    if (frame.timed) {
        frame.broken ? timers.frames.pause() : timers.frames.end(cpu_ns);
    } else if (!frame.broken) {
        add_frame(cpu_ns, 0);
    }
    timers.frames.collect(add_frame);
}

void fg_frame_broken() {
    timers.frame.broken = true;
}

double fg_frame_cost() {
    return timers.frame.cost;
}
double fg_frame_gpu_cost() {
    return timers.frame.gpu_cost;
}

void fg_picture_begins() {
    if (timers.frame.open && timers.frame.timed) {
        timers.frames.pause();
    }
    timers.picture = {timers.pictures.begin(), rt_now_ns(), waited_ns()};
}

uint64_t fg_picture_ends() {
    Picture& picture = timers.picture;
    const uint64_t passed = rt_now_ns() - picture.start_ns;
    const uint64_t cpu_ns = passed - std::min(passed, waited_ns() - picture.waited_ns);
    if (picture.timed) {
        timers.pictures.end(cpu_ns);
    }
    Frame& frame = timers.frame;
    frame.pictures_ns += cpu_ns;
    if (frame.open && frame.timed) {
        frame.broken |= !timers.frames.resume();
    }
    return cpu_ns;
}

void fg_collect_picture_costs() {
    fg.cost.clamp_outliers = fg.reprojects;
    timers.pictures.collect([](uint64_t cpu_ns, uint64_t gpu_ns) {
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
    timers = {};
}
