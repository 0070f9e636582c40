// The OpenGL renderer's side of extra render passes (render/pass_hooks.h): reports, what a pass may
// write, and the surfaces that parts of VRAM are copied to.
#pragma once

#include <cstdint>

#include "render/gl/gl_state.h"

void gl_renderer_pass_force_refuse(int on);  // PSX_RENDER_PASS_REFUSE at the start

uint64_t gl_renderer_pass_journaled();       // writes outside of the rectangle that were kept
uint64_t gl_renderer_pass_backups_reused();  // begins that found their copies still good
void gl_passes_end();                        // the context is about to go

// ---- What a write outside of the pass's rectangle means ----

enum PassWrite { PASS_WRITE_ALLOWED, PASS_WRITE_AFTER_BACKUP };

// `kept` rectangles are safe already. The area grows to all of VRAM when it takes the last place.
constexpr int PASS_JOURNAL_ENTRIES = 64;
PassWrite pass_write_policy(const PixelRect* kept, int count, const PixelRect& pass,
                            PixelRect* area);

// ---- Copies of VRAM; the thread that owns the context ----

struct RenderPassGlDiag;

enum PassPixels { PASS_PICTURE, PASS_PICTURE_WITH_STENCIL, PASS_WORDS };

// Makes the surface exactly so large; one that is stays as it is. False: refused, with what the
// driver said in the diagnostics.
bool pass_make_surface(GlCanvas& surface, int width, int height, PassPixels pixels,
                       RenderPassGlDiag& diag);
uint32_t pass_surfaces_made();  // ever: making them takes time that no pass usually does
