#include "scenery.h"

#include "art.h"
#include "camera.h"
#include "maths.h"
#include "screen.h"

enum {
    TILES = 24,
    TILE = 512,
    BLOCK = 4,  // tiles that are looked at together
    EDGE = TILES * TILE / 2,
    FENCE_HEIGHT = 300
};

static const uint32_t sky_above = GPU_RGB(62, 112, 172), sky_middle = GPU_RGB(134, 178, 206),
                      sky_below = GPU_RGB(236, 216, 178), ground_far = GPU_RGB(112, 116, 78),
                      ground_near = GPU_RGB(128, 120, 104);

static void draw_band(int top, int bottom, uint32_t above, uint32_t below, int depth) {
    ADD_PACKET(depth, GPU_SMOOTH_QUAD | above, GPU_XY(0, top), above, GPU_XY(SCREEN_WIDTH, top),
               below, GPU_XY(0, bottom), below, GPU_XY(SCREEN_WIDTH, bottom));
}

// The picture of the land repeats six times around.
static void draw_hills(int yaw, int horizon) {
    const Texture* hills = &textures[TEXTURE_HILLS];
    const int start = (yaw * 6 >> 4) & 255;
    for (int x = -start; x < SCREEN_WIDTH; x += 256) {
        ADD_PACKET(DEPTH_HILLS, GPU_SPRITE | GPU_NEUTRAL, GPU_XY(x, horizon - 56),
                   (uint32_t)hills->colours << 16 | hills->levels[0].v << 8 | hills->levels[0].u,
                   GPU_XY(256, 64));
    }
    ADD_PACKET(DEPTH_HILLS, GPU_MODE | 0x200 | hills->levels[0].page);
}

static void draw_block(int column, int row) {
    static Corner corners[BLOCK + 1][BLOCK + 1];
    static const uint8_t edge = 127;
    for (int z = 0; z <= BLOCK; z++) {
        for (int x = 0; x <= BLOCK; x++) {
            Corner* corner = &corners[z][x];
            corner->point.x = (column + x) * TILE - EDGE;
            corner->point.y = 0;
            corner->point.z = (row + z) * TILE - EDGE;
            corner->point.colour = ground_colours[(row + z) * (TILES + 1) + column + x];
            project_corner(corner);
        }
    }
    for (int z = 0; z < BLOCK; z++) {
        for (int x = 0; x < BLOCK; x++) {
            const uint8_t tile = ground_tiles[(row + z) * TILES + column + x];
            Corner* tile_corners[4] = {&corners[z + 1][x], &corners[z + 1][x + 1], &corners[z][x],
                                       &corners[z][x + 1]};
            for (int i = 0; i < 4; i++) {
                const int u = (i ^ tile >> 1) & 1 ? edge : 0,
                          v = (i >> 1 ^ tile >> 2) & 1 ? edge : 0;
                tile_corners[i]->point.uv = tile & 1 ? v | u << 8 : u | v << 8;
            }
            set_surface(tile >> 3, DEPTH_GROUND);
            draw_patch(tile_corners[0], tile_corners[1], tile_corners[2], tile_corners[3], TILE);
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
    const int pieces = ARRAY_SIZE(fence) / TILES;  // faces a tile
    for (int tile = 0; tile < TILES; tile++) {
        for (int side = 0; side < 4; side++) {
            const Face* faces = &fence[tile * pieces + side * pieces / 4];
            const Point* point = &faces->corners[0];
            if (ball_in_sight(point->x, -FENCE_HEIGHT / 2, point->z, TILE)) {
                draw_faces(faces, pieces / 4, DEPTH_FENCE);
            }
        }
    }
}

void draw_scenery(int yaw, int horizon, int top, int height) {
    draw_band(top, horizon - 90, sky_above, sky_middle, DEPTH_SKY);
    draw_band(horizon - 90, horizon, sky_middle, sky_below, DEPTH_SKY);
    draw_band(horizon, top + height, ground_far, ground_near, DEPTH_SKY);
    draw_hills(yaw, horizon);
    use_yard_positions();
    draw_ground();
    draw_fence();
}
