// A second thread that carries out the OpenGL renderer's drawing and, if wanted, a third one that
// shows the pictures. Emulation thread only.
#pragma once

#include <stddef.h>

void gl_renderer_set_present_thread(int on, int slots);  // before the start; 2 to 4 slots
int gl_renderer_present_thread_active(void);             // any thread

// How long it took from one picture to the next, as members without braces; their length. Any
// thread.
int gl_renderer_swap_timing_json(char* text, size_t size);

int gl_renderer_render_thread_start(int frames_in_flight);  // 0: not possible now
void gl_renderer_render_thread_stop(void);
void gl_renderer_render_thread_frame_boundary(void);  // a guest frame has ended
int gl_renderer_render_thread_active(void);           // it runs, and nothing keeps it from drawing

// Takes context and VRAM back from the thread, for direct use. `reason` is a literal.
void gl_renderer_render_thread_sync(const char* reason);
