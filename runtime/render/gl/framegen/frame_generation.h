// Pictures between the game's own, up to the display's rate ("Smooth motion"): the settings and
// what there is to tell. They are made by the OpenGL renderer's render thread, from what it drew
// for the last two frames; each frame is shown after the pictures that lead to it. Emulation thread
// only.
#pragma once

#include <stdint.h>

// Redrawn with everything where it is at that moment, or the last frame's pixels moved there.
enum { FRAME_GENERATION_REDRAW = 0, FRAME_GENERATION_REPROJECTION };

void gl_renderer_set_frame_generation(int on);
int gl_renderer_frame_generation(void);  // whether it is on
void gl_renderer_set_frame_generation_method(int method);
int gl_renderer_frame_generation_method(void);

// Rates in Hz, every VBlank; a guest rate of 0 is unknown.
void gl_renderer_frame_gen_configure(double refresh_hz, double guest_hz);

// Pauses it: `over_budget` 0 when the resolution was stepped down, 1 when a frame took too long.
void gl_renderer_frame_gen_hold(int over_budget, double seconds);
double gl_renderer_frame_gen_real_share(void);  // of a frame interval, for drawing real frames

// Null pointers are skipped. Pictures and frames that were shown; what pictures have cost.
void gl_renderer_frame_gen_counts(uint64_t* generated, uint64_t* real);
void gl_renderer_frame_gen_costs(uint64_t* generated, uint64_t* samples, uint64_t* total_ns);
int gl_renderer_frame_gen_json(char* text, int size);  // members without braces; length written

// ---- For the rest of the renderer ----

void fg_guest_frame_ended();  // emulation thread, while a render thread draws

// Render thread: shows pictures that are due. Returns when to come back, 0: when there is something
// to do.
uint64_t fg_tick(uint64_t now_ns);

// Render thread: somebody else is about to draw, or to show pictures.
void fg_interrupt();

void fg_end();  // the context is about to go
