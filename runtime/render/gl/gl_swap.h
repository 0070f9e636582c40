// Brings finished frames to the display: at once, or through a thread of its own that waits for it,
// so that the next frame can be drawn meanwhile. Private to render/gl; the thread that owns the
// context. Settings and reports: render/gl/gl_backend.h.
#pragma once

#include "render/gl/gl_state.h"

// What a frame is finished in: the window, or what takes its place until the frame is shown.
GlSurface gl_window(int width, int height);
void gl_swap();

// The calling thread is the one that draws from now on, or gives that up.
bool gl_own_context(bool take);

// Emulation thread, with the context. Without a present thread everything goes on as before.
bool gl_present_thread_start(int slots);
void gl_present_thread_stop();
