#include "surface.h"

#include "art.h"

enum { FINEST = 128 };  // shorter patches are not divided

int surface_rows_shift = 5;

static struct {
    const Texture* texture;
    uint32_t* entry;  // of the depth table
    uint32_t command;
} surface;

HOT void set_surface(const Texture* texture, int depth) {
    surface.texture = texture;
    surface.entry = &depth_table[depth];
    surface.command = GPU_SMOOTH_TEXTURED_QUAD | (texture->blended ? GPU_BLENDED : 0);
}

static inline uint32_t average(uint32_t a, uint32_t b, uint32_t mask) {
    return (a & b) + (((a ^ b) & mask) >> 1);
}

HOT static void halfway(Corner* middle, const Corner* a, const Corner* b) {
    middle->point.x = (a->point.x + b->point.x) >> 1;
    middle->point.y = (a->point.y + b->point.y) >> 1;
    middle->point.z = (a->point.z + b->point.z) >> 1;
    middle->point.uv = average(a->point.uv, b->point.uv, 0xFEFE);
    middle->point.colour = average(a->point.colour, b->point.colour, 0xFEFEFE);
    project_corner(middle);
}

// In a section of its own since the runtime's reports count the calls of this very address.
__attribute__((section(".draw_patch"))) void draw_patch(const Corner* a, const Corner* b,
                                                        const Corner* c, const Corner* d,
                                                        int length) {
    if (a->out & b->out & c->out & d->out) {
        return;
    }
    const int nearest = minimum(minimum(a->depth, b->depth), minimum(c->depth, d->depth));
    if (nearest < length * 3 && length > FINEST) {
        Corner top, left, middle, right, bottom;
        halfway(&top, a, b);
        halfway(&left, a, c);
        halfway(&right, b, d);
        halfway(&bottom, c, d);
        halfway(&middle, &left, &right);
        length >>= 1;
        draw_patch(a, &top, &left, &middle, length);
        draw_patch(&top, b, &middle, &right, length);
        draw_patch(&left, &middle, c, &bottom, length);
        draw_patch(&middle, &right, &bottom, d, length);
        return;
    }
    if (nearest < NEAREST) {
        return;
    }
    const Texture* texture = surface.texture;
    const int level = minimum(nearest < 1280   ? 0
                              : nearest < 2560 ? 1
                              : nearest < 5120 ? 2
                                               : 3,
                              texture->last_level);
    const uint32_t mask = 0xFF >> level | 0xFF >> level << 8;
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
    packet[0] = 12 << 24 | *surface.entry;
    *surface.entry = (uint32_t)packet & 0xFFFFFF;
    next_packet = packet + 13;
}

HOT void draw_faces(const Face* faces, int count, int depth) {
    for (const Face* face = faces; face < faces + count; face++) {
        Corner corners[4];
        for (int i = 0; i < 4; i++) {
            corners[i].point = face->corners[i];
            project_corner(&corners[i]);
        }
        // Corners that cannot be projected say nothing about the side that one sees.
        if (!((corners[0].out | corners[1].out | corners[2].out) & OUT_BEHIND)) {
            GTE_SET(12, corners[0].screen);
            GTE_SET(13, corners[1].screen);
            GTE_SET(14, corners[2].screen);
            if (gte_area() <= 0) {
                continue;
            }
        }
        set_surface(&textures[face->texture], depth);
        draw_patch(&corners[0], &corners[1], &corners[2], &corners[3], face->length);
    }
}
