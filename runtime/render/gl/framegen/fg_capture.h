// Writes down what the game draws for each frame, so that it can be drawn again a little different,
// and the triangles that this is worked out from. Private to render/gl/framegen; the render thread.
#pragma once

#include <vector>

#include "core/cpu/gte_origins.h"
#include "enhance/framegen_camera.h"
#include "gpu/draw_command.h"
#include "render/hw_draw.h"

// What commands were drawn with.
struct FgDrawState {
    HwDrawState drawing;
    HwTarget wide;  // where they were drawn besides VRAM; surface 0: nowhere

    bool operator==(const FgDrawState&) const = default;
};

struct FgOrigins {
    GteOrigin of[4];  // of each vertex; id 0: not known
};

struct FgCommand {
    static constexpr int NONE = -1;

    DrawCommand drawing;
    int state;    // index of its FgDrawState
    int origins;  // index, or NONE
    int prim;     // index of its first triangle; the second one follows. NONE: a line or a fill
    bool fills;   // the rectangle with the first vertex's colour, whatever the state
};

// A part of VRAM as the display shows it.
struct FgDisplay {
    PixelRect part = {};  // without the margins of a wide picture
    int margin = 0;       // of a wide picture, on each side
    bool wide = false;
    int scale = 0;  // of the picture on the card

    int width() const { return part.width() + 2 * margin; }
};

// A frame.
struct FgSlot {
    uint32_t serial = 0;  // tells it from all frames before
    bool valid = false;   // all of it was written down
    bool pasted = false;  // parts of it are no drawing, but pixels from elsewhere
    FgDisplay display;    // `scale` is 0 until it was shown
    std::vector<FgDrawState> states;
    std::vector<FgCommand> commands;
    std::vector<FgOrigins> origins;
    FgPrimList prims;
};

void fg_capture_start();
void fg_capture_stop();

// Something was drawn that nobody wrote down: the frames so far do not count.
void fg_capture_missed();

// The game shows another frame. Returns its slot, or -1.
int fg_capture_shown(const FgDisplay& display);
int fg_capture_before(int slot);  // the frame before it, or -1

const FgSlot& fg_slot(int index);

// Frames that pictures are made from now, and that must stay; -1, -1 for none.
void fg_capture_keep(int older, int newer);
