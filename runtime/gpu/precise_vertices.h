// Gives polygons the geometry that the GTE knew beyond the guest's whole numbers: positions between
// pixels, which steady them, and weights that keep their textures straight. Emulation thread only.
#pragma once

#include <cstdint>

#include "gpu/draw_command.h"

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
    uint64_t straightened;         // in perspective
    uint64_t no_source, no_depth;  // why others are not
    uint64_t recovered,
        oversized;  // vertices beyond the edge, and triangles that were kept for them
};
extern PreciseDrawStats precise_draw_stats;
