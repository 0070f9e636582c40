// Gives polygons the geometry that the GTE knew beyond the guest's whole numbers: positions between
// pixels, which steady them, and weights that keep their textures straight. Emulation thread only.
#pragma once

#include <cstdint>

#include "core/cpu/pgxp.h"
#include "gpu/draw_command.h"
#include "support/c_linkage.h"

// `words` are the command's. Its vertices may have moved since they were decoded.
void gpu_add_precision(DrawCommand& command, const uint32_t* words);

// In a wide picture, where mods ask for it: triangles that are too large for the console only
// because their corners were cut off at the edge of what it can count are drawn all the same. True
// when the exact places of all corners are known and belong to them.
bool gpu_recovers_large_triangle(const DrawCommand& command, const int (&corners)[3],
                                 const uint32_t* words);

// An upright quad that shows a flat part of its texture: true when it stands in space, as all
// corners have places of their own. It would jump if it were drawn as a sprite now, and as a
// surface in the next frame.
bool gpu_stands_in_space(const DrawCommand& command, const uint32_t* words);

// Whether mods ask for that, and the picture is wide.
bool gpu_corrects_wide_projection();

// Says which vertices of the game's world its corners are, while gte_fg_source_enabled(). True when
// all of them are some.
bool gpu_add_origins(DrawCommand& command, const uint32_t* words);

struct PreciseDrawStats {
    uint64_t straightened;          // in perspective
    uint64_t no_source, no_depth;   // why others are not
    uint64_t recovered, oversized;  // vertices beyond the edge; triangles that were kept for them
};
extern PreciseDrawStats precise_draw_stats;

PSX_C_BEGIN

// ---- Wanted for extra render passes of mods ----

void psx_mod_set_render_projective(int on);
int gpu_render_projective_begin(void);  // around each pass; 0 when it cannot be precise
void gpu_render_projective_end(void);
int gpu_render_projective_enabled(void);  // wanted, and inside a pass

// ---- Wanted for wide pictures, and for textures in perspective ----

void psx_mod_set_native_wide_projection_correction(int on);
int gpu_ws_native_wide_projection_correction(uint64_t* recovered);  // `recovered` may be null
void psx_mod_set_native_wide_near_clip(int on);  // changes nothing: what is near is cut anyway

// Switches precise values on while anybody needs them. After a change of who does.
void gpu_pgxp_rederive_enable(void);

void gpu_texture_correction_set(int on);
int gpu_texture_correction_enabled(void);

PSX_C_END

// ---- Polygons around the eye ----
//
// Polygons that reach behind the eye, or far beside the picture. The console's screen points cannot
// tell where these go on. In extra render passes that are drawn in space, and in wide pictures
// where mods ask for it, their corners are known there, and what can be seen is cut out of them.

// Draws the polygon, as long as the drawing offset is not in it yet. False: it is to be drawn as
// usual. `words` are the command's.
bool gpu_draw_around_eye(const DrawCommand& command, const uint32_t* words);

// Draws the triangle's part inside the area. `corners` hold where each vertex of the command is:
// x / w and y / w are its place in VRAM.
void gpu_draw_cut_triangle(const DrawCommand& command, const int (&triangle)[3],
                           const PgxpProjection* corners, const PixelRect& area,
                           void (*draw)(const DrawCommand& piece));
