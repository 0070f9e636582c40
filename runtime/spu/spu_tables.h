// Constants of the sound processor.
#pragma once

#include <array>
#include <cstdint>

enum { SPU_RAM_BYTES = 0x80000 };

// Weights of four neighbouring samples, oldest first; together they make about 1.0 in 1/32768.
struct SpuInterpolation {
    int16_t weights[4];
};

// By the upper eight bits of the position between the third and the fourth sample.
extern const std::array<SpuInterpolation, 256> SPU_INTERPOLATION;
