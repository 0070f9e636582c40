// Decides for every frame of the game whether pictures are made that lead to it. Private to
// render/gl; the render thread.
#pragma once

#include "render/gl/framegen/fg_capture.h"

enum class FgAnswer {
    SHOW,  // it is to be shown as usual
    KEEP,  // nothing is to be shown: pictures of the same frame are on their way
    HOLD   // it is to be held back, and fg_frame_is_held() called then
};

FgAnswer fg_frame_arrives(const FgDisplay& display);
void fg_frame_is_held();
void fg_forget_frames();
