// Draws a frame again with everything where it is at another moment. Private to render/gl/framegen;
// the render thread.
#pragma once

#include "enhance/framegen_place.h"
#include "render/gl/framegen/fg_pictures.h"

// Only what the warped picture lacks: signs on the screen, and small things that move by
// themselves.
struct FgOverlay {
    const std::vector<bool>* signs;  // of the frame's triangles
};

// Into GL_GENERATED_SURFACE, which holds the newer frame. `overlay` may be null: everything is
// drawn.
void fg_redraw(FgPlan& plan, double phase, const FgOverlay* overlay, FgEdgeGaps& gaps);
