#include "render/gl/gl_render_thread.h"

#include "render/gl/framegen/frame_generation.h"
#include "render/gl/gl_state.h"
#include "render/hw_operations.h"
#include "render/hw_vram.h"

namespace {

void own_context(bool take) {
    if (!take && rt_on_render_thread()) {
        fg_context_lent();
    }
    SDL_GL_MakeCurrent(gl_state.window, take ? gl_state.context : nullptr);
}

}  // namespace

int gl_renderer_render_thread_start(int frames_in_flight) {
    return gl_state.context && !hw.ram_is_right() &&
           hw_thread_start(
               {.max_frames_ahead = frames_in_flight, .own_context = own_context, .tick = fg_tick});
}

void gl_renderer_render_thread_stop() {
    hw_thread_stop();
}

void gl_renderer_render_thread_frame_boundary() {
    fg_guest_frame_ended();
    rt_frame_end();
}

void gl_renderer_render_thread_sync(const char* reason) {
    hw_take_back(reason);
}

// Pictures are shown by the render thread itself.
void gl_renderer_set_present_thread(int, int) {}
