// Where things of the game are between two of its frames, for pictures that render passes draw
// there (enhance/pass_plan.h). A plugin names the values in guest memory that move the world; each
// frame's are paired with those of the frame before, and inside a pass the game's drawing code
// finds what lies between the two:
//
//     psx_motion_begin(set, frame);                            // in each frame,
//     psx_motion_track(set, MOTION_MATRIX, address, 0);        // for each thing
//     psx_motion_prepare(set, NULL, NULL);
//     ...
//     psx_motion_apply(set, phase / 65536.0);                  // in each pass
//
// Emulation thread only.
#pragma once

#include <stdint.h>

// What stands at an address.
enum {
    MOTION_MATRIX = 1,       // the GTE's: rotation and translation
    MOTION_TRANSLATION = 2,  // the same, but the rotation stays as it is
    MOTION_WORDS = 3,        // x, y and z
    MOTION_HALVES = 4,
    MOTION_ANGLES = 5,  // three halfwords, of which 4096 are a turn
    MOTION_WORD = 6,
    MOTION_ROTATION = 7
};

// The GTE's matrix, as it also lies in guest memory.
typedef struct PSXMotionMatrix {
    int16_t rotation[9];  // row by row; 4096 is 1
    int16_t unused;
    int32_t translation[3];
} PSXMotionMatrix;

typedef struct PSXMotionSet PSXMotionSet;

// What still is one motion, for each frame that lies between. Null: everything.
typedef struct PSXMotionLimits {
    double change;  // 0: any
    double angle;   // radians; 0: half a turn
} PSXMotionLimits;

typedef struct PSXMotionStats {
    uint32_t entries, pairs, rejected, unmatched, frames;
} PSXMotionStats;

PSXMotionSet* psx_motion_set_create(unsigned capacity);  // null when refused
void psx_motion_set_destroy(PSXMotionSet* set);
void psx_motion_invalidate(PSXMotionSet* set);  // after a cut

void psx_motion_begin(PSXMotionSet* set, uint32_t frame);
// `tag` tells things apart that take turns at one address. 1 when there was room.
int psx_motion_track(PSXMotionSet* set, int kind, uint32_t address, uint32_t tag);
uint32_t psx_motion_identity(uint32_t a, uint32_t b, uint32_t c);  // a tag for three numbers

// Pairs this frame's values with the last frame's. Returns the pairs; `stats` may be null.
uint32_t psx_motion_prepare(PSXMotionSet* set, const PSXMotionLimits* limits,
                            PSXMotionStats* stats);

// Writes what lies between into guest memory. 0 is the frame before, 1 this one.
void psx_motion_apply(PSXMotionSet* set, double phase);

// One value alone: a PSXMotionMatrix, one int32_t or three. 1 when it was blended, 0 when it is
// this frame's, UINT32_MAX when nobody tracks it.
uint32_t psx_motion_blend_at(PSXMotionSet* set, int kind, uint32_t address, void* value,
                             double phase);

void psx_motion_read_matrix(uint32_t address, PSXMotionMatrix* matrix);
void psx_motion_write_matrix(uint32_t address, const PSXMotionMatrix* matrix, int with_rotation);

// `phase` 0 is the older one. 0 when they are turned too far apart (radians; 0: half a turn): the
// result is the newer one then.
int psx_motion_blend_matrix(const PSXMotionMatrix* older, const PSXMotionMatrix* newer,
                            PSXMotionMatrix* result, double phase, double most_angle);
