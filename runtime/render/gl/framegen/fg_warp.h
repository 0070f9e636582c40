// Moves the pixels of the last frames to where they are seen at a moment between them. Each pixel
// knows how deep in the world it lies, and the camera's motion does the rest. It costs the same
// however much the game draws, but what was hidden stays unknown. Private to render/gl/framegen;
// the render thread.
#pragma once

#include <cstddef>
#include <vector>

#include "render/gl/framegen/fg_pictures.h"

// Keeps a copy of the frame that is shown now: the game draws over it soon.
void fg_keep_pixels(int slot);

// Into GL_GENERATED_SURFACE, whose rows from `top` on hold the newer frame. False: that stays
// there.
bool fg_warp(const FgPlan& plan, double phase, int top);

// Whether too much of the frame has no known place for that.
bool fg_is_unplaced(const FgPlan& plan);

// Of the frame that was last warped: which triangles are signs on the screen that move.
const std::vector<bool>& fg_warped_signs();

// Whether the triangle moves by itself; `corner` is its first one among the plan's placements.
bool fg_is_moving_thing(const FgPlan& plan, const FgPrim& prim, size_t corner);

// Others stay where the warped frame has them.
bool fg_is_small_thing(const FgPrim& prim);

void fg_forget_pixels();  // frees what it holds on the card
