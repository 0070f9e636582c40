// What stands in the yard and does not move: walls, crates, ramps. Cars drive up ramps, bump into
// the rest, and are drawn before or behind it.
#pragma once

#include <stdint.h>

#include "surface.h"

typedef enum Slope { SLOPE_NONE, SLOPE_NORTH, SLOPE_EAST, SLOPE_SOUTH, SLOPE_WEST } Slope;

typedef struct Solid {
    int16_t x, z;  // its middle
    int16_t half_x, half_z;
    int16_t height;
    uint8_t slope;
    uint8_t face_count;
    const Face* faces;
} Solid;

enum { YARD_EDGE = 6144 };

// How high one stands at this place when one comes from `height`: ramps carry, walls do not.
int ground_height(int x, int z, int height);

// Pushes a round thing out of walls, fence and the steep sides of ramps. Returns whether it touched
// one; (*push_x, *push_z) then tells the direction of the push, 4096 long.
int push_out(int* x, int* z, int height, int radius, int* push_x, int* push_z);

// How much higher than `height` above the ground an eye must be to look over what stands near this
// place. It changes little from one place to the next.
int rise_over_solids(int x, int z, int height);

void draw_solids(void);

// The entry of the depth table for a thing of this size: before or behind the solids next to it.
int depth_among_solids(int x, int height, int z, int radius);
