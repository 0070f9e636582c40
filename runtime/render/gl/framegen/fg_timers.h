// What the render thread's work costs, by its own clock and the graphics card's: the game's frames,
// and the pictures between them, which don't count as theirs. Private to render/gl/framegen; the
// render thread.
#pragma once

#include <cstdint>

void fg_frame_work();    // something is drawn for the game
void fg_frame_done();    // a VBlank's worth of it was
void fg_frame_broken();  // somebody else has drawn a part of it
double fg_frame_cost();  // seconds for each VBlank; 0: not known
double fg_frame_gpu_cost();

void fg_picture_begins();
uint64_t fg_picture_ends();       // ns of work, without the wait for the display
void fg_collect_picture_costs();  // what is known by now goes into fg.cost

void fg_forget_timers();  // the context is about to go
