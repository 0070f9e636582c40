// The OpenGL renderer's side of extra render passes (enhance/render_passes.h): it keeps what a pass
// will draw over, takes the picture out, and puts everything back. Emulation thread only; each call
// takes the context from the render thread.
#pragma once

#include <stdint.h>

#include "enhance/render_passes.h"
#include "gpu/pixel_rect.h"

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

// Takes the picture out when it is to be kept, and puts VRAM back. `argument` is the eye, or the
// phase between two frames. False when the picture could not be taken.
bool gl_renderer_pass_end(uint32_t argument, bool keep);

void gl_renderer_pass_begin_diag(RenderPassGlDiag* diag);
void gl_renderer_pass_force_refuse(int on);  // PSX_RENDER_PASS_REFUSE at the start

struct GlPassCounts {
    uint32_t primitives, textured;
};
GlPassCounts gl_renderer_pass_counts();      // of the last pass
uint32_t gl_renderer_pass_leaks();           // writes that were refused, ever
uint64_t gl_renderer_pass_journaled();       // writes outside of the rectangle that were kept
uint64_t gl_renderer_pass_backups_reused();  // begins that found their copies still good
int gl_renderer_pass_verify_vram();          // 0: the last pass left traces in VRAM
void gl_renderer_passes_reset();             // a new session
void gl_passes_end();                        // the context is about to go

// ---- What a write outside of the pass's rectangle means ----

enum PassWrite { PASS_WRITE_ALLOWED, PASS_WRITE_AFTER_BACKUP };

// `kept` rectangles are safe already. The area grows to all of VRAM when it takes the last place.
constexpr int PASS_JOURNAL_ENTRIES = 64;
PassWrite pass_write_policy(const PixelRect* kept, int count, const PixelRect& pass,
                            PixelRect* area);
