// What pictures between frames cost, by the render thread's clock and the graphics card's. They
// don't count for the frame that is drawn meanwhile. Private to render/gl/framegen; the render
// thread.
#pragma once

#include <cstdint>

void fg_picture_begins();
uint64_t fg_picture_ends();       // ns of work, without the wait for the display
void fg_collect_picture_costs();  // what is known by now goes into fg.cost

void fg_forget_timers();  // the context is about to go
