// Draws a frame again with everything where it is at another moment, into GL_GENERATED_SURFACE,
// which holds the newer frame or a warped one. Private to render/gl/framegen; the render thread.
#pragma once

#include "enhance/framegen_place.h"
#include "render/gl/framegen/fg_pictures.h"

// True when the frame begins with a cleared picture: then nothing is in the gaps at the edges.
bool fg_redraw(FgPlan& plan, double phase, FgEdgeGaps& gaps);

// Only what a warped picture lacks (fg_warp.h): signs on the screen, and small things that move by
// themselves.
void fg_redraw_over_warp(const FgPlan& plan, double phase);
