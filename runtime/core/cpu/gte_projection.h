// What the port may change about the console's projection: field of view, the shape of the display,
// and how far geometry spreads on a wide one. Emulation thread only, but for the read function.
#pragma once

#include <stdint.h>

// The distance of the projection plane times num / den; 1, 1 is the console's.
void gte_set_fov_scale(int num, int den);
uint32_t gte_projection_distance(uint32_t console);  // with that
void gte_set_display_aspect(int width, int height);  // 4, 3 is the console's

void gte_ws_set_far_threshold(int depth);
int gte_ws_get_far_threshold(void);
void gte_ws_set_suppress(int on);  // what is farther keeps its width on a wide display
// Depths that the dome was told apart by, since the last call.
typedef struct GteDepthStats {
    int32_t least, most, count, far;
} GteDepthStats;
GteDepthStats gte_ws_take_depth_stats(void);
void gte_ws_set_dome_expand(int on, int width, int height);
void gte_ws_configure_dome_sites(const uint32_t* sites, int count);

// Finds the code that projects the dome: what projects vertices from this depth on. A threshold
// below 1 keeps the last one. Returns how many entries were copied.
typedef struct GteDomeCaller {
    uint32_t site;
    int32_t count, deepest;
} GteDomeCaller;
void gte_dome_probe(int on, int threshold);
int gte_dome_probe_dump(GteDomeCaller* callers, int most);

// For post effects on the render thread: projection distance and screen offsets of the last vertex.
typedef struct GteScreenProjection {
    int32_t h, ofx, ofy;
} GteScreenProjection;
void gte_postfx_projection_enable(int on);
int gte_postfx_projection_read(GteScreenProjection* out);  // 0: nothing recorded
