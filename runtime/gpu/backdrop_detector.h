// Scenes without a world are often drawn as a wall of sprites that ends where the console's screen
// does. In a wide picture their margins would stay empty, so they are better shown at 4:3. This
// finds them by what textured rectangles cover in each frame. Emulation thread only.
#pragma once

#include <stdint.h>

#include "gpu/draw_command.h"

extern int g_backdrops_watched;    // while pictures are wide
extern uint64_t g_backdrop_frame;  // the last one whose wall is known

// The wall ended too early in this frame or the last ones, and not for the first time.
int backdrop_ends_early(void);

typedef struct BackdropFindings {
    uint64_t frame;  // that they are from
    uint32_t rectangles;
    int32_t left, right;  // between which they lay
    int32_t margin;       // of the picture on each side
    int32_t covers_screen, ends_early;
    uint32_t screen_percent, left_percent, right_percent;  // covered
    uint64_t last_early_frame, confirmed_frame;
    uint32_t evaluations, early_frames;
} BackdropFindings;
BackdropFindings backdrop_findings(void);

// For each drawing command as the guest wrote it, until g_backdrop_frame is this frame. `counts`:
// it may be a piece of such a wall.
void backdrop_watch(const DrawCommand& command, bool counts);
