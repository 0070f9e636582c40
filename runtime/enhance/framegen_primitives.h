// The triangles of a frame, as the pictures between two frames are made from them.
#pragma once

#include <cstdint>
#include <vector>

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
