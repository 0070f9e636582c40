#include "scenery.h"

#include "art.h"
#include "camera.h"
#include "maths.h"
#include "screen.h"

enum {
    TILES = 24,
    TILE = 512,
    BLOCK = 3,  // tiles that are looked at together
    EDGE = TILES * TILE / 2,
    FENCE_HEIGHT = 300
};

// Pictures of 256 columns that repeat six times around.
static void draw_around(int texture, int depth, int yaw, int top, int height) {
    const Texture* picture = &textures[texture];
    for (int x = -((yaw * 6 >> 4) & 255); x < SCREEN_WIDTH; x += 256) {
        ADD_PACKET(
            depth, GPU_SPRITE | GPU_NEUTRAL, GPU_XY(x, top),
            (uint32_t)picture->colours << 16 | picture->levels[0].v << 8 | picture->levels[0].u,
            GPU_XY(256, height));
    }
    ADD_PACKET(depth, GPU_MODE | 0x200 | picture->levels[0].page);
}

static void draw_land(int yaw, int horizon) {
    static const uint32_t above = GPU_RGB(82, 136, 190), far = GPU_RGB(108, 126, 82),
                          near = GPU_RGB(124, 118, 102);
    ADD_PACKET(DEPTH_SKY, GPU_RECTANGLE | above, GPU_XY(0, 0),
               GPU_XY(SCREEN_WIDTH, maximum(horizon - 96, 0)));
    ADD_PACKET(DEPTH_SKY, GPU_SMOOTH_QUAD | far, GPU_XY(0, horizon), far,
               GPU_XY(SCREEN_WIDTH, horizon), near, GPU_XY(0, SCREEN_HEIGHT), near,
               GPU_XY(SCREEN_WIDTH, SCREEN_HEIGHT));
    draw_around(TEXTURE_SKY, DEPTH_SKY, yaw, horizon - 96, 96);
    draw_around(TEXTURE_HILLS, DEPTH_HILLS, yaw, horizon - 56, 64);
}

// Where the corners of a tile take their texels from, for the eight ways to lay it: turned, and
// mirrored in two directions.
enum { NW = 0, NE = 127, SW = 127 << 8, SE = 127 << 8 | 127 };
static const uint16_t laid[8][4] = {{NW, NE, SW, SE}, {NW, SW, NE, SE}, {NE, NW, SE, SW},
                                    {SW, NW, SE, NE}, {SW, SE, NW, NE}, {NE, SE, NW, SW},
                                    {SE, SW, NE, NW}, {SE, NE, SW, NW}};

HOT static void draw_block(int column, int row) {
    Corner corners[BLOCK + 1][BLOCK + 1];
    for (int z = 0; z <= BLOCK; z++) {
        for (Corner* corner = corners[z]; corner <= &corners[z][BLOCK]; corner++) {
            corner->point.x = (column + (corner - corners[z])) * TILE - EDGE;
            corner->point.y = 0;
            corner->point.z = (row + z) * TILE - EDGE;
            corner->point.colour = GPU_NEUTRAL;
            project_corner(corner);
        }
    }
    for (int z = 0; z < BLOCK; z++) {
        for (int x = 0; x < BLOCK; x++) {
            Corner *a = &corners[z + 1][x], *b = a + 1, *c = &corners[z][x], *d = c + 1;
            if (a->out & b->out & c->out & d->out) {
                continue;
            }
            const uint8_t tile = ground_tiles[(row + z) * TILES + column + x];
            const uint16_t* uvs = laid[tile & 7];
            a->point.uv = uvs[0];
            b->point.uv = uvs[1];
            c->point.uv = uvs[2];
            d->point.uv = uvs[3];
            set_surface(&textures[tile >> 3], DEPTH_GROUND);
            draw_patch(a, b, c, d, TILE);
        }
    }
}

static void draw_ground(void) {
    for (int row = 0; row < TILES; row += BLOCK) {
        for (int column = 0; column < TILES; column += BLOCK) {
            const int half = BLOCK * TILE / 2;
            if (ball_in_sight(column * TILE - EDGE + half, 0, row * TILE - EDGE + half,
                              half * 3 / 2)) {
                draw_block(column, row);
            }
        }
    }
}

static void draw_fence(void) {
    for (const Face* face = fence; face < fence + ARRAY_SIZE(fence); face++) {
        const Point* end = &face->corners[0];
        if (ball_in_sight(end->x, -FENCE_HEIGHT / 2, end->z, TILE)) {
            draw_faces(face, 1, DEPTH_FENCE);
        }
    }
}

void draw_scenery(void) {
    draw_land(camera.yaw, camera_horizon());
    use_yard_positions();
    draw_ground();
    draw_fence();
}
