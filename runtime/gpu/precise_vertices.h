// Gives polygons the geometry that the GTE knew beyond the guest's whole numbers: positions between
// pixels, which steady them, and weights that keep their textures straight. Emulation thread only.
#pragma once

#include <cstdint>

#include "gpu/draw_command.h"

// `words` are the command's. Its vertices may have moved since they were decoded.
void gpu_add_precision(DrawCommand& command, const uint32_t* words);

// An upright quad that shows a flat part of its texture: true when it stands in space, as all
// corners have places of their own. It would jump if it were drawn as a sprite now, and as a
// surface in the next frame.
bool gpu_stands_in_space(const DrawCommand& command, const uint32_t* words);

// Says which vertices of the game's world its corners are, while gte_fg_source_enabled(). True when
// all of them are some.
bool gpu_add_origins(DrawCommand& command, const uint32_t* words);

struct PreciseDrawStats {
    uint64_t straightened;         // in perspective
    uint64_t no_source, no_depth;  // why others are not
};
extern PreciseDrawStats precise_draw_stats;
