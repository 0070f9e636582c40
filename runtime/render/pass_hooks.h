// What extra render passes (enhance/render_passes.h) ask of the OpenGL renderer: it keeps what a
// pass will draw over, takes the picture out, puts everything back, and shows the pictures when
// their time comes. Emulation thread only; each call takes the context from the render thread.
#pragma once

#include <cstdint>

#include "enhance/render_passes.h"

// ---- One pass ----

enum GlPassKind { GL_PASS_BETWEEN, GL_PASS_STEREO, GL_PASS_LOCAL_VIEW, GL_PASS_LOCAL_PAIR };

struct GlPass {
    GlPassKind kind;
    int x, y, w, h;         // VRAM pixels
    bool opens_generation;  // the first pass of a plan, and the guest frames that the plan fills
    uint32_t frames;
    bool same_vram;  // nothing was drawn since the last pass
};

// 0 when such a pass could begin, else PASS_UNAVAILABLE, PASS_REFUSED or PASS_NOT_YET.
int gl_renderer_pass_unavailable(GlPassKind kind);

// False with the reason in the diagnostics. Otherwise `end` must follow.
bool gl_renderer_pass_begin(const GlPass& pass);
void gl_renderer_pass_begin_diag(RenderPassGlDiag* diag);

// Takes the picture out when it is to be kept, and puts VRAM back. `argument` is the eye, or the
// phase between two frames. False when the picture could not be taken.
bool gl_renderer_pass_end(uint32_t argument, bool keep);

struct GlPassCounts {
    uint32_t primitives, textured;
};
GlPassCounts gl_renderer_pass_counts();  // of the last pass
uint32_t gl_renderer_pass_leaks();       // writes that were refused, ever
int gl_renderer_pass_verify_vram();      // 0: the last pass left traces in VRAM
void gl_renderer_passes_reset();         // a new session

// ---- Pictures between two frames of the game ----

// Which of them a plan should draw (enhance/pass_plan.h).
uint32_t gl_renderer_pass_plan(uint32_t frames, uint32_t offset_frames, uint32_t* phases,
                               uint32_t capacity, uint32_t* offered);
void gl_renderer_pass_note_cost(double ticks);
void gl_renderer_pass_set_flip_shown(bool on);

// Shows what has become due while passes were drawn.
void gl_renderer_pass_service_presents();

// ---- Pictures for two eyes, or for the two players of a match ----

void gl_renderer_stereo_stage_reset();

// False unless both eyes are there. `views` are the offsets that they were drawn with.
bool gl_renderer_stereo_publish(uint64_t pair_id, uint64_t guest_cycle, const int32_t views[2][3]);

// Both pictures at this size, the left one first, as rows of RGBA. False unless both are there.
bool gl_renderer_stereo_stage_readback_pair(int width, int height, void* pixels);

int gl_renderer_stereo_set_presentation(uint32_t mode);  // 0 for a mode that there is not
int gl_renderer_local_pair_set_presentation(int on);
