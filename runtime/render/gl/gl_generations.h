// Pictures between two frames of the game that render passes have drawn: one set for each plan, of
// which the newest whose frame is on the screen is shown. Emulation thread only: a render thread
// rests meanwhile.
#pragma once

#include <cstdint>

#include "render/gl/gl_state.h"
#include "render/pass_hooks.h"

// ---- The passes themselves ----

bool gl_generations_possible();
bool gl_generation_begin(const GlPass& pass, RenderPassGlDiag& diag);
void gl_generation_add(uint32_t phase);  // what the pass has drawn

// ---- For the pictures between frames (render/gl/gl_interpolation.cpp) ----

// The game shows a new frame from here on, until the next one is due.
void gl_generations_flip(const PixelRect& displayed, double time, double length);
// The picture for this time, in the window's frame; null when no pass has drawn one.
const GlSurface* gl_generation_frame(uint64_t time);
void gl_generations_note_wait(uint64_t ticks);
void gl_generations_note_present(uint64_t ticks);

// ---- Reports ----

struct GlGenerationsDiag {
    uint64_t promotions, pass_presents, blended_presents, expired, unmatched_flips, early_presents;
    uint64_t cost_us, frame_images, late_presents, cost_rewarms;
    uint64_t textures, texture_bytes;
};
GlGenerationsDiag gl_renderer_pass_diag();

struct GlPassPlanDiag {
    uint64_t plans, frame, zero_credit_refusals;
    double idle_ms, present_ms, prior_pass_ms, present_reserve_ms, spare_ms, frame_ms, cost_ms,
        budget_ms;
    uint32_t wanted, planned;
};
GlPassPlanDiag gl_renderer_pass_plan_diag();

// The pictures of the next sets go to PNG files in the folder, too.
void gl_renderer_pass_dump_arm(const char* folder, int count);

void gl_generations_reset();
void gl_generations_end();  // the context is about to go
