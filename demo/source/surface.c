#include "surface.h"

#include "art.h"
#include "maths.h"
#include "screen.h"

enum {
    NEAREST = 150,      // closer corners cannot be projected
    FINEST = 128,       // shorter patches are not divided
    SIDE_MARGIN = 140,  // columns beside the screen that a wide picture may show
};

static struct {
    const Texture* texture;
    int depth;
    uint32_t command;
} surface;

void project_corner(Corner* corner) {
    gte_load_0(corner);
    gte_project();
    GTE_STORE(14, corner->screen);
    GTE_STORE(19, corner->depth);
}

static void project_3(Corner* a, Corner* b, Corner* c) {
    gte_load_0(a);
    gte_load_1(b);
    gte_load_2(c);
    gte_project_3();
    GTE_STORE(12, a->screen);
    GTE_STORE(13, b->screen);
    GTE_STORE(14, c->screen);
    GTE_STORE(17, a->depth);
    GTE_STORE(18, b->depth);
    GTE_STORE(19, c->depth);
}

void set_surface(int texture, int depth) {
    surface.texture = &textures[texture];
    surface.depth = depth;
    surface.command = GPU_SMOOTH_TEXTURED_QUAD | (surface.texture->blended ? GPU_BLENDED : 0);
}

static void halfway(Corner* middle, const Corner* a, const Corner* b) {
    middle->point.x = (a->point.x + b->point.x) >> 1;
    middle->point.y = (a->point.y + b->point.y) >> 1;
    middle->point.z = (a->point.z + b->point.z) >> 1;
    const uint32_t uv = a->point.uv, other_uv = b->point.uv;
    middle->point.uv = (uv & other_uv) + (((uv ^ other_uv) & 0xFEFE) >> 1);
    const uint32_t colour = a->point.colour, other = b->point.colour;
    middle->point.colour = (colour & other) + (((colour ^ other) & 0xFEFEFE) >> 1);
}

static int column(const Corner* corner) {
    return (int16_t)corner->screen;
}
static int row(const Corner* corner) {
    return (int)corner->screen >> 16;
}

static int beside_screen(const Corner* a, const Corner* b, const Corner* c, const Corner* d) {
    const int right = SCREEN_WIDTH + SIDE_MARGIN;
    return (column(a) < -SIDE_MARGIN && column(b) < -SIDE_MARGIN && column(c) < -SIDE_MARGIN &&
            column(d) < -SIDE_MARGIN) ||
           (column(a) > right && column(b) > right && column(c) > right && column(d) > right) ||
           (row(a) > SCREEN_HEIGHT && row(b) > SCREEN_HEIGHT && row(c) > SCREEN_HEIGHT &&
            row(d) > SCREEN_HEIGHT);
}

static void add_patch(const Corner* a, const Corner* b, const Corner* c, const Corner* d,
                      uint32_t nearest) {
    static const uint16_t masks[] = {0xFFFF, 0x7F7F, 0x3F3F, 0x1F1F};
    const Texture* texture = surface.texture;
    const int level = minimum(nearest < 1280   ? 0
                              : nearest < 2560 ? 1
                              : nearest < 5120 ? 2
                                               : 3,
                              texture->last_level);
    const uint32_t mask = masks[level];
    const uint32_t origin = texture->levels[level].u | texture->levels[level].v << 8;
    uint32_t* packet = next_packet;
    packet[1] = surface.command | a->point.colour;
    packet[2] = a->screen;
    packet[3] = (uint32_t)texture->colours << 16 | ((a->point.uv >> level & mask) + origin);
    packet[4] = b->point.colour;
    packet[5] = b->screen;
    packet[6] =
        (uint32_t)texture->levels[level].page << 16 | ((b->point.uv >> level & mask) + origin);
    packet[7] = c->point.colour;
    packet[8] = c->screen;
    packet[9] = (c->point.uv >> level & mask) + origin;
    packet[10] = d->point.colour;
    packet[11] = d->screen;
    packet[12] = (d->point.uv >> level & mask) + origin;
    add_packet(surface.depth, 12);
}

// In a section of its own since the runtime's reports count the calls of this very address.
__attribute__((section(".draw_patch"))) void draw_patch(const Corner* a, const Corner* b,
                                                        const Corner* c, const Corner* d,
                                                        int length) {
    const uint32_t nearest = minimum(minimum(a->depth, b->depth), minimum(c->depth, d->depth));
    if (nearest >= NEAREST && beside_screen(a, b, c, d)) {
        return;
    }
    if (nearest >= (uint32_t)length * 4 || length <= FINEST) {
        if (nearest >= NEAREST) {
            add_patch(a, b, c, d, nearest);
        }
        return;
    }
    if ((a->depth | b->depth | c->depth | d->depth) < NEAREST) {
        return;  // behind the eye
    }
    Corner top, left, middle, right, bottom;
    halfway(&top, a, b);
    halfway(&left, a, c);
    halfway(&right, b, d);
    halfway(&bottom, c, d);
    halfway(&middle, &left, &right);
    project_3(&top, &left, &middle);
    project_corner(&right);
    project_corner(&bottom);
    length >>= 1;
    draw_patch(a, &top, &left, &middle, length);
    draw_patch(&top, b, &middle, &right, length);
    draw_patch(&left, &middle, c, &bottom, length);
    draw_patch(&middle, &right, &bottom, d, length);
}

void draw_faces(const Face* faces, int count, int depth) {
    for (const Face* face = faces; face < faces + count; face++) {
        Corner corners[4];
        for (int i = 0; i < 4; i++) {
            corners[i].point = face->corners[i];
        }
        project_3(&corners[0], &corners[1], &corners[2]);
        // Corners that cannot be projected say nothing about the side that one sees.
        const int certain = corners[0].depth >= NEAREST && corners[1].depth >= NEAREST &&
                            corners[2].depth >= NEAREST;
        if (certain && gte_area() <= 0) {
            continue;
        }
        project_corner(&corners[3]);
        set_surface(face->texture, depth);
        draw_patch(&corners[0], &corners[1], &corners[2], &corners[3], face->length);
    }
}
