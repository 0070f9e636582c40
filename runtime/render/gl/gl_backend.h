// The OpenGL renderer as the GPU sees it: its operation table, and what the GPU tells or asks
// beside the table while it prepares a primitive. Emulation thread only.
#pragma once

#include "gpu/renderer_table.h"
#include "support/c_linkage.h"

// A triangle that the GPU projected itself: window positions in VRAM pixels, weight (reciprocal
// depth), texture coordinates, colours from 0 to 1.
struct GlProjectedVertex {
    double x, y, weight, u, v, red, green, blue;
};

PSX_C_BEGIN

// Null where the program has no OpenGL renderer. The table changes when the render thread starts or
// stops (gr_refresh_backend).
const GpuBackendOps* gl_backend_get(void);

int gl_renderer_projective_supported(void);  // triangles may come projected now
int gl_renderer_pgxp_render_wanted(void);    // vertices should come with their depth

// Clut position in pixels. A negative `blend` means no semi-transparency.
void gl_renderer_draw_projected_triangle(const GlProjectedVertex vertices[3], int texpage,
                                         int clut_x, int clut_y, int raw, int blend,
                                         int perspective);

// An oversized triangle was kept because the picture is wide.
void gl_renderer_note_wide_triangle_recovery(int kept);

PSX_C_END
