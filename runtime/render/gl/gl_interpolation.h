// Shows blends between guest frames, where the display is faster than the game. While it does, its
// presents wait for their time themselves, and a render thread has nothing to do. Emulation thread
// only.
#pragma once

#include <stdint.h>

#include "render/gl/gl_state.h"

enum { BLEND_CROSSFADE = 0, BLEND_BY_MOTION, BLEND_HOLD };

// Rates in frames a second; a `present_rate` of 0 is the host's.
void gl_renderer_set_interpolation(int on, int blend, double host_rate, double present_rate,
                                   double guest_rate);
void gl_renderer_set_interpolation_blend(int blend);
void gl_renderer_set_interpolation_source(int source);  // 0 every VBlank, 1 new pictures
void gl_renderer_set_interpolation_suspended(int suspended);

// Whether presents wait for their time themselves, so that the frontend must not.
int gl_renderer_interpolation_owns_cadence(void);

typedef struct GlInterpolationStats {
    int enabled, suspended, frames, source;  // `frames`: 0 to 2 are known
    double host_rate, present_rate, guest_rate;
    uint32_t vblanks_per_frame;
    uint64_t presents, captures, duplicates;
} GlInterpolationStats;
GlInterpolationStats gl_renderer_interpolation_stats(void);

bool gl_interpolation_is_on();

// ---- For the presenter ----

// The presenter has composed a frame; `moment` is for `show`. Shows what lies between it and the
// one before for as long as a guest frame takes. `displayed` is the part of VRAM that it shows.
// False: it is to be shown as usual.
bool gl_show_between(const GlSurface& frame, const PixelRect& displayed, bool is_new,
                     void (*show)(const GlSurface& frame, const void* moment), const void* moment);

// ---- For pictures that render passes have drawn (render/gl/gl_generations.h) ----

// When the next picture is due and how far they lie apart, in ticks. False: none will be.
bool gl_between_schedule(double* next_present, double* period);
// One that is due already, while the game still works.
bool gl_between_due(uint64_t* time);
void gl_between_consume();

// Two pictures of one size mixed; valid until the next call.
const GlSurface& gl_blend(const GlSurface& from, const GlSurface& to, float weight);
bool gl_interpolation_holds();

void gl_interpolation_end();  // the context is about to go
