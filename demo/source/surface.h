// Everything flat that does not move: ground, walls, ramps. Faces near the eye are divided, since
// the GPU lays textures without regard to perspective.
#pragma once

#include <stdint.h>

typedef struct Texture {
    uint16_t colours;
    uint8_t blended;
    uint8_t last_level;
    uint32_t levels[4];  // the picture, and smaller copies for the distance: page, v, u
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
    int16_t length;    // of its longest edge
    uint32_t backing;  // its colour from afar
    Point corners[4];
} Face;

typedef struct Corner {
    Point point;
    uint32_t screen;
    union {
        uint32_t depth_word;  // as the coprocessor writes it
        struct {
            uint16_t depth;
            uint16_t out;  // a bit for each side of what one sees where it lies outside
        };
    };
} Corner;

enum { NEAREST = 150 };  // closer corners cannot be projected

// Functions that run hundreds of times a frame lie together, so that they share the CPU's cache of
// 4096 bytes.
#define HOT __attribute__((section(".hot")))

// For a view that is so many rows high.
void set_surface_view(int height);

// Projects with the coprocessor's current rotation and translation.
void project_corners(Corner* corners, int count);

// What the next patches look like, and where in the list they go.
void set_surface(const Texture* texture, int depth);

// Draws what lies between four projected corners; `length` is its longest edge.
void draw_patch(const Corner* a, const Corner* b, const Corner* c, const Corner* d, int length);

// Draws the faces that look at the eye.
void draw_faces(const Face* faces, int count, int depth);
