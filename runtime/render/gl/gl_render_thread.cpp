#include "render/gl/gl_render_thread.h"

// There are no such threads yet.

void gl_renderer_set_present_thread(int, int) {}
int gl_renderer_render_thread_start(int) {
    return 0;
}
void gl_renderer_render_thread_stop() {}
void gl_renderer_render_thread_frame_boundary() {}
void gl_renderer_render_thread_sync(const char*) {}
