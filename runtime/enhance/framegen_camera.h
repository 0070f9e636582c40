// Finds out how the camera moved between two frames of the game, from the corners that both have,
// and which corners moved by themselves. Where no single motion explains what is seen, it says why.
// Any thread.
#pragma once

#include <cstdint>
#include <vector>

// A triangle of a frame, as the pictures between two frames are made from them.
struct FgPrim {
    uint32_t command;   // its place among the frame's drawing commands
    uint32_t draw_key;  // what it looks like, where it may be seen
    uint32_t area_key;  // where it may be seen: tells the views of a split screen apart
    float area[4];      // left, top, right, bottom; like all places, from the display's corner

    // Of each corner. A source says which vertex of which part of the world it is, the same one in
    // every frame; 0: it is not known, and with it `view` and `distance`.
    uint32_t sources[3];
    float x[3], y[3];
    float cut_x[3], cut_y[3];  // what the console cut off, which counts whole pixels
    float view[3][3];          // position as the eye sees it
    float thing[3][3];         // the same for the middle of the model that it belongs to
    float distance[3];         // of the projection plane
    float depth[3];            // on the way into the screen; 0: not known

    bool has_source() const { return (sources[0] | sources[1] | sources[2]) != 0; }
};

using FgPrimList = std::vector<FgPrim>;

constexpr int FG_MOST_VIEWS = 4;  // of a split screen

struct FgCamParams {
    int iterations = 64;
    float inlier_px = 1;            // how far off a corner may be that moved with the camera
    float min_inlier_share = 0.5f;  // of the corners that both frames have
    int min_pairs = 24;             // views with fewer triangles may fail
    float max_turn = 0.35f;         // radians
    float max_shift = 0.5f;         // of the depth of what is seen
    float object_tolerance = 0.25f;
    bool accept_partial = false;  // other views may fail when one does not
    bool skip_small_views = false;
};

struct FgView {
    uint32_t area_key = 0;
    uint32_t vertices = 0, pairs = 0, inliers = 0;
    bool ok = false;
    float area[4] = {};                 // as in FgPrim
    double rotation[4] = {1, 0, 0, 0};  // unit quaternion w, x, y, z; from the older view
    double translation[3] = {};         // ... after it was turned
    const char* reason = "";            // when it is not ok

    float area_size() const { return (area[2] - area[0]) * (area[3] - area[1]); }
};

struct FgCameraFit {
    bool verdict = false;  // the motion is known
    bool skip_small_views = false;
    const char* reason = "";  // why it is not
    int view_count = 0;
    uint32_t prims = 0;
    uint32_t camera = 0, object = 0, neighbour = 0, unchanged = 0;  // corners, by FgPlaced
    uint32_t clamped = 0, guessed = 0;                              // of the last fg_cam_place()
    FgView views[FG_MOST_VIEWS];

    float largest_area() const;
};

enum FgPlaced : uint8_t {
    FG_UNCHANGED,  // stays where it is
    FG_CAMERA,     // moves with the camera
    FG_OBJECT,     // and by itself
    FG_NEIGHBOUR   // moves as what lies around it
};

struct FgVertexPlacement {
    FgPlaced state = FG_UNCHANGED;
    int8_t view = -1;
    bool paired = false;        // the older frame has it, too
    float older[3] = {};        // its position there, of an object
    float older_thing[3] = {};  // ... and the middle of its model
};

// A turn as a matrix.
void fg_rotation_matrix(const double turn[4], double (&matrix)[3][3]);

// `placements` get three entries for each triangle of the newer frame. False: `fit.reason`.
bool fg_cam_fit(const FgPrimList& older, const FgPrimList& newer, const FgCamParams& params,
                FgCameraFit& fit, std::vector<FgVertexPlacement>& placements);
