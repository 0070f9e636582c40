// Where one looks at the yard from.
#pragma once

#include "fast_memory.h"
#include "gte.h"

enum { SCREEN_DISTANCE = 256 };  // in columns

typedef struct Camera {
    int x, y, z;
    int yaw, pitch;
} Camera;

extern Camera camera;
extern Matrix camera_view;  // from the yard's directions to the eye's

void set_camera(const Camera* to, int middle_row);

int camera_horizon(void);  // its row

// Lets the coprocessor take positions in the yard.
void use_yard_positions(void);

// Lets it take positions of an object that stands at a place and is turned by a matrix.
void use_object_positions(int x, int y, int z, const Matrix* turns);

// Distance ahead of the eye.
int depth_of(int x, int y, int z);

// Whether a ball at this place can be seen. For use_yard_positions.
int ball_in_sight(int x, int y, int z, int radius);
void set_sight(int distance);  // how far one sees

// At least half of what one sees from side to side at a depth.
static inline int half_width_seen(int depth) {
    return (depth >> 1) + (depth >> 3) + (FAST->margin ? depth >> FAST->margin_shift : 0);
}

// Whether something between these columns is, at this distance: the test itself, in sight.S.
int in_sight(int left, int right, int depth);
