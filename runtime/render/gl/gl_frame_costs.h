// What the game's frames cost the render thread and the graphics card, without the time that either
// waits for more to do or for the display, and without what is drawn between the frames.
#pragma once

#include <stdint.h>

// Emulation thread. They are measured for frame generation, too.
void gl_renderer_render_thread_measure(int on);

typedef struct GlRenderCosts {  // since the start
    uint64_t frames;
    uint64_t frame_ns;  // the longer one of both for each frame
    uint64_t cpu_ns, gpu_ns;
    uint64_t gpu_frames;  // with the card's time
    uint64_t broken;      // drawn in part by somebody else
} GlRenderCosts;
void gl_renderer_render_thread_costs(GlRenderCosts* costs);  // any thread

// ---- Render thread; private to render/gl ----

enum class RenderThreadPhase;
void gl_follow_frame(RenderThreadPhase phase);
void gl_frame_broken();  // somebody else draws a part of it

// Seconds, averaged; 0: not known.
double gl_frame_cost();
double gl_frame_gpu_cost();

void gl_frame_pause();                  // something else is drawn
void gl_frame_resume(uint64_t cpu_ns);  // that this has taken

// Shows a picture. The display may keep it waiting for as long as a frame, which costs nothing.
void gl_wait_for_display(void (*show)());

uint64_t gl_waited_ns();  // time that was not spent on drawing, since the start

void gl_forget_frame_costs();  // the context is about to go
