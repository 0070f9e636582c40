// Everything flat that does not move: ground, walls, ramps. Faces near the eye are divided, since
// the GPU lays textures without regard to perspective.
#pragma once

#include <stdint.h>

#include "gte.h"
#include "maths.h"
#include "screen.h"

typedef struct Texture {
    uint16_t colours;
    uint8_t blended;
    uint8_t last_level;
    struct {
        uint16_t page;
        uint8_t u, v;
    } levels[4];  // the picture, and smaller copies for the distance
} Texture;

// A corner as the art tables hold it.
typedef struct Point {
    int16_t x, y, z;
    uint16_t uv;
    uint32_t colour;  // 0xBBGGRR, 0x80 for a texture as it is
} Point;

// Corners: left and right above, left and right below, as seen from outside.
typedef struct Face {
    int16_t texture;
    int16_t length;  // of its longest edge
    Point corners[4];
} Face;

// Where a corner lies outside of what one sees. Patches whose corners share one of these are not
// drawn.
enum { OUT_LEFT = 1, OUT_RIGHT = 2, OUT_BELOW = 4, OUT_BEHIND = 8 };

typedef struct Corner {
    Point point;
    uint32_t screen;
    int depth;
    uint32_t out;
} Corner;

enum { NEAREST = 150 };  // closer corners cannot be projected

// Functions that run hundreds of times a frame lie together, so that they share the CPU's cache of
// 4096 bytes.
#define HOT __attribute__((section(".hot")))

extern int surface_rows_shift;  // 5 when the picture is 240 lines high, 6 when it is 120

// For a position as the eye sees it. To both sides there is room for a picture that is wider than
// the console's, by 140 columns.
static inline uint32_t outside(int x, int y, int z) {
    const int half_width = z + (z >> 3) + (z >> 5);
    const int half_height = (z * 16 - z) >> surface_rows_shift;
    return (x < -half_width ? OUT_LEFT : 0) | (x > half_width ? OUT_RIGHT : 0) |
           (y > half_height ? OUT_BELOW : 0) | (z < NEAREST ? OUT_BEHIND : 0);
}

// Projects with the coprocessor's current rotation and translation.
static inline void project_corner(Corner* corner) {
    gte_load_0(corner);
    gte_project();
    GTE_STORE(14, corner->screen);
    const int depth = GTE_GET(27);
    corner->depth = depth;
    corner->out = outside(GTE_GET(25), GTE_GET(26), depth);
}

// What the next patches look like, and where in the list they go.
void set_surface(const Texture* texture, int depth);

// Draws what lies between four projected corners; `length` is its longest edge.
void draw_patch(const Corner* a, const Corner* b, const Corner* c, const Corner* d, int length);

// Draws the faces that look at the eye.
void draw_faces(const Face* faces, int count, int depth);

// Calls a function whose variables lie in the CPU's fast memory; it may use 1000 bytes.
void call_on_fast_stack(void (*function)(void));
