// Where everything lies at a moment between two frames, once the camera's motion is known
// (enhance/framegen_camera.h). A time of 0 is the older frame, 1 the newer one. Any thread.
#pragma once

#include <cstddef>
#include <vector>

#include "enhance/framegen_camera.h"

// How far the picture pulls away from the edges of each view, in console pixels: left, top, right,
// bottom.
struct FgEdgeGaps {
    float of[FG_MOST_VIEWS][4] = {};
};

// Three places for each triangle.
struct FgPlaces {
    std::vector<float> x, y;

    void take(const FgPrimList& list);  // as they were drawn
};

// Places the corners of the newer frame. Counts in `fit` what could not be placed well.
void fg_cam_place(const FgPrimList& newer, FgCameraFit& fit,
                  const std::vector<FgVertexPlacement>& placements, double time, FgPlaces& places,
                  FgEdgeGaps* gaps);

// Where the eye sees a corner that moves by itself (FG_OBJECT). Things turn around their middle
// while they move: a straight way would pull a wheel together that has turned far.
void fg_place_on_thing(const FgPrim& prim, size_t corner, const FgVertexPlacement& placement,
                       double time, double (&between)[3]);

// What carries positions as the eye saw them in one frame to where it sees them between.
struct FgViewMotion {
    float matrix[3][3];
    float shift[3];
};
FgViewMotion fg_view_affine(const FgView& view, double time);        // from the newer frame
FgViewMotion fg_view_affine_older(const FgView& view, double time);  // from the older frame

// Moves what is no part of the world, as figures and signs on the screen, from its places in `list`
// towards those in `other`.
void fg_hud_lerp(const FgPrimList& list, const FgPrimList& other, double time, float max_move,
                 FgPlaces& places);
// Which small triangles that would move.
std::vector<bool> fg_hud_match(const FgPrimList& list, const FgPrimList& other, float max_move);
