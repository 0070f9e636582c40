#include "render/gl/gl_render_thread.h"

#include "netplay/netplay.h"
#include "render/gl/framegen/frame_generation.h"
#include "render/gl/gl_frame_costs.h"
#include "render/gl/gl_interpolation.h"
#include "render/gl/gl_state.h"
#include "render/gl/gl_swap.h"
#include "render/hw_operations.h"
#include "render/hw_vram.h"

namespace {

struct {
    bool wanted = false;
    int slots = 3;
} present_thread;

void own_context(bool take) {
    if (!take && rt_on_render_thread()) {
        fg_interrupt();
        gl_frame_broken();
    }
    gl_own_context(take);
}

}  // namespace

// Both show pictures at times of their own, and matches go back in time.
static bool is_possible() {
    return !gl_interpolation_is_on() && !psx_netplay_active();
}

int gl_renderer_render_thread_start(int frames_in_flight) {
    if (!gl_state.context || hw.ram_is_right() || !is_possible()) {
        return 0;
    }
    if (present_thread.wanted) {
        gl_present_thread_start(present_thread.slots);
    }
    if (!hw_thread_start({.max_frames_ahead = frames_in_flight,
                          .own_context = own_context,
                          .tick = fg_tick,
                          .follow = gl_follow_frame})) {
        gl_present_thread_stop();
        return 0;
    }
    return 1;
}

void gl_renderer_render_thread_stop() {
    hw_thread_stop();
    gl_present_thread_stop();
}

void gl_renderer_render_thread_frame_boundary() {
    if (rt_running()) {
        fg_guest_frame_ended();
        hw_thread_frame_end(is_possible());
    }
}

int gl_renderer_render_thread_active() {
    return hw_thread_is_allowed();
}

void gl_renderer_render_thread_sync(const char* reason) {
    hw_take_back(reason);
}

void gl_renderer_set_present_thread(int on, int slots) {
    present_thread = {on != 0, slots};
}
