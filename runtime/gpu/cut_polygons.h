// Polygons that reach behind the eye, or far beside the picture. The console's screen points cannot
// tell where these go on. In extra render passes that are drawn in space, and in wide pictures
// where mods ask for it (gpu/precise_vertices.h), their corners are known there, and what can be
// seen is cut out of them. Emulation thread only.
#pragma once

#include "core/cpu/pgxp.h"
#include "gpu/draw_command.h"

// Draws the polygon, as long as the drawing offset is not in it yet. False: it is to be drawn as
// usual. `words` are the command's.
bool gpu_draw_around_eye(const DrawCommand& command, const uint32_t* words);

// Draws the triangle's part inside the area. `corners` hold where each vertex of the command is:
// x / w and y / w are its place in VRAM.
void gpu_draw_cut_triangle(const DrawCommand& command, const int (&triangle)[3],
                           const PgxpProjection* corners, const PixelRect& area,
                           void (*draw)(const DrawCommand& piece));
