// Frames made between the game's own, up to the display's rate, by the OpenGL renderer. The
// frontend sets it up, the renderer's threads drive it. Off in this program. Calls that name a
// thread are made there, all others on the emulation thread.
#pragma once

#include <stdint.h>

#include "support/c_linkage.h"

enum { FRAME_GENERATION_REDRAW = 0, FRAME_GENERATION_REPROJECTION };

PSX_C_BEGIN

void gl_renderer_set_frame_generation(int on);
int gl_renderer_frame_generation(void);  // whether it is on
void gl_renderer_set_frame_generation_method(int method);
int gl_renderer_frame_generation_method(void);

// Rates in Hz, every VBlank; a guest rate of 0 is unknown.
void gl_renderer_frame_gen_configure(double refresh_hz, double guest_hz);

// Pauses it: `over_budget` 0 when the resolution was stepped down, 1 when a frame took too long.
void gl_renderer_frame_gen_hold(int over_budget, double seconds);
double gl_renderer_frame_gen_real_share(void);  // of a frame interval, for drawing real frames

// Null pointers are skipped.
void gl_renderer_frame_gen_counts(uint64_t* generated, uint64_t* real);
void gl_renderer_frame_gen_costs(uint64_t* generated, uint64_t* samples, uint64_t* total_ns);
int gl_renderer_frame_gen_json(char* text, int size);  // length written

// Where the next triangle comes from: tag, view-space x, y and z, projection distance and screen
// position of its three corners.
void gl_renderer_fg_source(const uint32_t tags[3], const int32_t positions[9],
                           const int32_t distances[3], const int32_t x[3], const int32_t y[3]);

// Render thread: draws and shows generated frames that are due. Returns when to come back, 0:
// never.
uint64_t fg_tick(void* user, uint64_t now_ns);
void fg_present_real(void);  // shows the real frame that was held back for its time
void fg_trip(const char* reason);

PSX_C_END
