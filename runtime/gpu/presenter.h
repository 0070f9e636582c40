// Whoever shows the game's pictures: SDL's renderer, OpenGL, Vulkan, or nobody. Each fills one
// table, start-up names the one in use, and everybody else calls through it without asking which it
// is: the frame step shows pictures, save states and digests fetch VRAM, settings change the pace.
// Emulation thread only.
#pragma once

#include <cstdint>

#include "gpu/pixel_rect.h"

struct GpuFmvRequest;

// A part of VRAM as the graphics card has it.
struct VramPicture {
    int x, y, width, height;  // VRAM pixels
    bool wide;                // the native-wide picture of the display buffer at x
    bool smooth;              // scaled smoothly into the window
    bool framed_43;           // shown at 4:3, whatever the display's aspect
};

// A picture that the CPU made, and how it belongs into the frame.
struct StagedPicture {
    uint32_t* pixels;  // 0xFFRRGGBB, rows without gaps; the presenter may change them
    int width, height;
    int lines;       // of the console's picture; fewer than 240 leave bars above and below
    int scale;       // how many times finer than the console's it is
    bool framed_43;  // shown at 4:3, whatever the display's aspect
    bool native_43;  // ... and nothing wider could be had
    bool wide;       // with the margins of a native-wide picture
    bool depth24;    // a film
    const GpuFmvRequest* film;  // where in it the picture belongs, for replacement frames; or null
};

// Pictures between the guest's, where the player wants them.
struct FramesBetween {
    // Rates in Hz, whenever one has changed; a guest rate of 0 is unknown.
    void (*follow_rates)(double host_hz, double guest_hz);
    void (*suspend)(bool on);  // the next pictures have none between them: a film, a pause
    // Presents wait for their time themselves, so that the frontend must not.
    bool (*set_the_pace)();
    void (*count)(uint64_t* between, uint64_t* real);  // that were shown
};

struct Presenter {
    // Shows a picture straight from the card. False: it has none, and the CPU must stage one.
    // Null where only staged pictures are shown.
    bool (*show_vram)(const VramPicture& picture);
    void (*show_staged)(const StagedPicture& picture);
    void (*show_blank)();
    void (
        *show_again)();  // the last picture with what lies over it now, while the game stands still
    void (*forget)();    // nothing that was shown counts any more

    void (*fetch_vram)();    // the copy of VRAM in RAM is whole after this
    void (*restage_vram)();  // RAM holds other contents, from a state

    void (*set_swap_interval)(int interval);  // 0 at once, 1 with the display, -1 adaptive
    bool takes_screenshots;                   // asked for by present_shot_request()
    const FramesBetween* between;             // null: none are made
    void (*frame_ended)();  // null, or called at the end of every step of the frontend

    void (*close)();  // before the window goes
};

const Presenter& presenter();
void set_presenter(const Presenter& presenter);

// Shows nothing: without a window, and before there is one.
extern const Presenter NO_PRESENTER;
