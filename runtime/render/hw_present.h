// What the presenters of all hardware renderers have in common: where the picture goes in the
// window, and whether it has to be shown again. Private to render/; for the thread that
// draws.
#pragma once

#include <cstdint>

#include "gpu/pixel_rect.h"

// The largest rectangle of this shape in the middle of a window.
PixelRect hw_fit(int window_width, int window_height, int aspect_width, int aspect_height);

// The part of it that a picture of so many lines fills, between bars (gpu/renderer.h).
PixelRect hw_fit_lines(PixelRect screen, int lines);

// Whether a picture that is drawn at this scale needs the mean of its texels: single samples would
// miss some.
constexpr bool hw_shrinks(float scale_x, float scale_y) {
    constexpr float MUCH_FINER = 1.25f;
    return (scale_x < scale_y ? scale_x : scale_y) * MUCH_FINER < 1;
}

// ---- Unchanged pictures ----

// What the program is like when a picture is asked for; a render thread draws it a little later.
struct HwMoment {
    uint32_t messages = 0;  // generation of those that lie over the picture
    bool wanted = false;    // something besides the game's picture wants to be seen
    bool paces = false;     // the swap itself sets the pace
};
HwMoment hw_this_moment();  // emulation thread

// Whether this part of VRAM must be shown: something in it has changed since it was, it is another
// one, or something else wants to be seen. The part counts as shown from then on.
bool hw_must_present(int x, int y, int width, int height, const HwMoment& moment);

// Every picture that is shown is noted. Afterwards only a picture of VRAM may be left out.
void hw_note_presented(bool of_vram, const HwMoment& moment);

// Nothing that was shown counts any more; the next pictures are shown in any case.
void hw_forget_presented();
