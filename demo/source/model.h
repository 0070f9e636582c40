// Things that move: round shapes of textured faces, lit by the sun and the sky.
#pragma once

#include <stdint.h>

#include "gte.h"

// In words, since each access to RAM takes time. Corners: left and right above, left and right
// below, as seen from outside; one byte each, from the lowest.
typedef struct ModelFace {
    uint32_t corners;
    uint32_t uvs[2];
    uint16_t texture;
    uint16_t recoloured;  // the texture has variants, one after the other
} ModelFace;

typedef struct Model {
    const Vertex* vertices;
    const Vertex* normals;  // 4096 long; null for a model without light
    const ModelFace* faces;
    uint16_t vertex_count;  // a multiple of 3
    uint16_t face_count;
} Model;

enum { MODEL_VERTICES = 60 };  // at most

void start_lights(void);

// Where a thing is and how it is turned.
typedef struct Place {
    int x, y, z;
    Matrix turns;
} Place;

// Darkens the plane in which a thing stands.
void draw_shadow(const Place* place, int half_width, int half_length, int depth);

// Goes into the current group. Faces are sorted among themselves from `first_depth` on, by `spread`
// entries.
void draw_model(const Model* model, const Place* place, int variant, int first_depth, int spread);
