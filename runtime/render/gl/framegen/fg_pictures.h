// Shows the pictures that were planned between two frames, each at its time, and then the newer
// frame, which the presenter holds back until then (gl_show_held). Private to
// render/gl/framegen; the render thread.
#pragma once

#include <cstdint>
#include <vector>

#include "enhance/framegen_camera.h"
#include "enhance/framegen_place.h"
#include "render/gl/gl_windows.h"

struct FgDisplay;

struct FgPlan {
    int older, newer;  // slots
    bool backwards;    // the motion was found from the newer frame to the older one
    int pictures;
    uint64_t arrival_ns, interval_ns, step_ns;
    std::vector<FgVertexPlacement> placements;  // of the frame that the motion leads to
};

// The frame that is drawn again, and the other one.
struct FgPair {
    int drawn, other;
};
inline FgPair fg_pair(const FgPlan& plan) {
    return plan.backwards ? FgPair{plan.older, plan.newer} : FgPair{plan.newer, plan.older};
}

void fg_begin_plan(FgPlan&& plan);  // the presenter holds the newer frame
const FgPlan* fg_running_plan();    // null: there is none
void fg_end_plan();                 // shows the newer frame now, if one is held

uint64_t fg_last_generated_ns();  // when the last picture was shown

GlPlace fg_find_frame(const FgDisplay& display);  // where the newest one lies on the card

void fg_drop_surface();

void fg_collect_picture_costs();  // what is known by now goes into fg.cost
void fg_forget_timers();          // the context is about to go

// ---- Drawing a frame again, with everything where it is at another moment ----

// Into GL_GENERATED_SURFACE, which holds the newer frame or a warped one. True when the frame
// begins with a cleared picture: then nothing is in the gaps at the edges.
bool fg_redraw(FgPlan& plan, double phase, FgEdgeGaps& gaps);

// Only what a warped picture lacks (fg_warp.h): signs on the screen, and small things that move by
// themselves.
void fg_redraw_over_warp(const FgPlan& plan, double phase);
