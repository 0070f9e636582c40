// Brings the OpenGL renderer up on the game's window and takes it down. Emulation thread only.
#pragma once

#include <cstdint>

#include "gpu/renderer_table.h"

struct SDL_Window;

// 0 when there is no usable context; the caller then goes on with the software renderer.
int gl_renderer_init_context(SDL_Window* window);
void gl_renderer_shutdown(void);

int gl_renderer_set_swap_interval(int interval);  // 0, 1, or -1 for adaptive
int gl_renderer_get_swap_interval(void);          // -2: nobody knows

// ---- How fine the picture can be ----

constexpr int GL_LARGEST_SCALE = 32;

struct GlScaleLimits {
    int largest_texture;  // pixels in each direction
    uint64_t budget;      // bytes
};

// The default budget when the text is no whole number of MiB.
uint64_t gl_parse_budget(const char* text);

// The largest scale up to `requested` at which all of VRAM fits, at least 1. `reason` names what
// stood against more, "" when nothing did.
int gl_fitting_scale(int requested, const GlScaleLimits& limits, const char** reason);

// The same for a window over one display (gl_windows.h); 1: none fits.
int gl_fitting_window_scale(int requested, const GlScaleLimits& limits);

// What came of the last choice.
struct GlScaleChoice {
    GlScaleLimits limits = {};
    const char* reason = "";  // as above
    int retries = 0;          // scales for which the card had no room after all
};
const GlScaleChoice& gl_scale_choice();

int gl_requested_scale();
int gl_known_scale();  // that is drawn at, as far as the calling thread can know
int gl_largest_fitting_scale(int requested);  // on this card

void gl_frame_ended();  // Presenter::frame_ended: starts the render thread, and keeps it in step

// ---- The display's pace, for the thread that shows pictures ----

int gl_wanted_swap_interval();  // any thread
void gl_apply_swap_interval();  // to the context that is current

// ---- VRAM's picture, which a change of scale replaces; private to render/gl ----

bool gl_make_picture(int scale);  // false: the card has no room, and there is none now
void gl_scale_changed();          // programs count in pixels of the picture
