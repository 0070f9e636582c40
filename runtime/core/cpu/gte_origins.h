// Remembers of every point that the GTE projected which vertex of the game's world it was, and
// where the eye saw it. So the GPU can tell where the corners of a triangle come from, and pictures
// between two frames can be made (enhance/framegen_camera.h). Emulation thread only, unless noted.
#pragma once

#include <stdint.h>

#include "guest/cpu_state.h"

typedef struct GteOrigin {
    uint32_t id;      // of this record; from 1
    uint32_t vertex;  // the same in every frame: by its place in the model and the code that asked
    uint32_t site;    // that code
    int32_t x, y, z;  // as the eye sees it
    int32_t thing_x, thing_y, thing_z;  // the same for the middle of the model that it belongs to
    uint32_t distance;                  // of the projection plane
    int32_t center_x, center_y;         // of the picture, in 16.16 pixels
} GteOrigin;

int gte_fg_source_set(int on);  // 0 when it is off now, perhaps for want of memory
extern int g_gte_fg_source;
static inline int gte_fg_source_enabled(void) {
    return g_gte_fg_source;
}

// After RTPS and RTPT.
void gte_record_origins(const CPUState* cpu, uint32_t command);

// The last vertices that were projected to this screen point, one or two of them, in the last few
// frames. Returns their number; 0 also when there were more.
int gte_fg_source_lookup(uint32_t point, uint32_t ids[2]);

// False when it was too long ago. Any thread, while records are not older than a few frames.
bool gte_fg_source_read(uint32_t id, GteOrigin* origin);
