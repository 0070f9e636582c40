// A depth buffer for the guest's triangles, which the console does not have: games sort them as a
// whole, so that parts of them show where something lies before them. Only triangles take part of
// which the GTE's depths are known (core/cpu/pgxp.h); everything else is drawn over them, in the
// game's order. The thread that draws; options and counts are for the emulation thread.
#pragma once

#include "gpu/draw_command.h"
#include "render/hw_device.h"

enum HwSeams { SEAMS_AS_THEY_ARE, SEAMS_FINE, SEAMS_WIDE };

struct HwDepthOptions {
    bool sorts = false;
    float new_scene = 4096;        // triangles that lie so much deeper than the last begin another
    bool colors_in_space = false;  // shades spread over the surface, not over the screen
    int seams = SEAMS_AS_THEY_ARE;

    bool any() const { return sorts || colors_in_space || seams; }
    bool operator==(const HwDepthOptions&) const = default;
};
extern HwDepthOptions hw_depth_options;
void hw_set_depth_options(const HwDepthOptions& options);

// Why what was there does not count any more.
enum HwDepthEnd { DEPTH_CONFIGURED, DEPTH_OTHER_AREA, DEPTH_FILLED, DEPTH_NEW_SCENE, DEPTH_SHOWN };
void hw_depth_end(HwDepthEnd reason);

// What the sorted triangles so far are. While something else is drawn elsewhere, it is set aside.
struct HwDepthScene {
    bool clean = false;  // nothing but this scene is in the depth buffer
    int surface = 0;     // that it was cleaned for
    float last = 0;      // how deep the last triangle lay
};
HwDepthScene hw_depth_set_aside();
void hw_depth_go_on(const HwDepthScene& scene);

struct HwDepthCounts {
    uint64_t triangles, clears, seams;
    uint64_t reasons[DEPTH_SHOWN + 1];  // by HwDepthEnd
};
HwDepthCounts hw_depth_counts();

// For a triangle whose corners have depths, and their texels and colours already. True when it is
// sorted; its vertices then say how deep they lie.
bool hw_sort_triangle(const DrawCommand& command, const int (&corners)[3], HwVertex* vertices);

// ---- What becomes of triangles ----

// PSX_PGXP_TRI_LOG names a file that gets a line for each triangle, and a "C" where sorting starts
// anew, while another file lies beside it whose name has ".on" at its end. A line tells: G without
// and T with a texture, whether it is sorted, its blend mode or -1, whether depths are known; for
// each corner its place and depth; the drawing area.
extern const bool g_hw_logs_triangles;
void hw_log_triangle(const DrawCommand& command, const int (&corners)[3], const HwVertex* vertices,
                     bool sorted);
void hw_log_new_scene();
