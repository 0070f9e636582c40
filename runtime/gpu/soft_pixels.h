// Arithmetic on console pixels, one at a time or eight at once. Colours have 5 bits a channel (red
// 0-4, green 5-9, blue 10-14); the formulas keep the channels apart inside one 16-bit word, so none
// has to be taken out. T is uint16_t or Pixels.
#pragma once

#ifdef __SSE2__
#include <emmintrin.h>
#endif

#include <cstdint>

typedef uint16_t Pixels __attribute__((vector_size(16)));  // eight pixels of one row
typedef int32_t Ints __attribute__((vector_size(16)));

constexpr uint16_t COLOR_BITS = 0x7FFF;
constexpr uint16_t MASK_BIT = 0x8000;
constexpr uint16_t LOWEST_BITS = 0x0421;   // of each channel
constexpr uint16_t HIGHEST_BITS = 0x4210;  //
constexpr uint16_t OTHER_BITS = COLOR_BITS ^ HIGHEST_BITS;

// How a semi-transparent pixel meets the one below it.
enum Blend { BLEND_NONE = -1, BLEND_AVERAGE, BLEND_ADD, BLEND_SUBTRACT, BLEND_ADD_QUARTER };

// (a + b) / 2 in each channel. The sum of two 15-bit colours fits 16 bits.
template <typename T>
inline T average_colors(T a, T b) {
    return T(T(a + b - ((a ^ b) & LOWEST_BITS)) >> 1);
}

// min(a + b, 31) in each channel: the highest bit of the average tells the overflow.
template <typename T>
inline T add_colors(T a, T b) {
    T half = average_colors(a, b);
    T overflow = T(half & HIGHEST_BITS);
    T saturated = T((overflow << 1) - (overflow >> 4));
    return T(saturated | ((half & OTHER_BITS) << 1) | ((a ^ b) & LOWEST_BITS));
}

// What blending leaves where `front` is drawn over `back`; both without bit 15.
template <Blend MODE, typename T>
inline T blend_colors(T back, T front) {
    if constexpr (MODE == BLEND_AVERAGE) {
        return average_colors(back, front);
    } else if constexpr (MODE == BLEND_ADD) {
        return add_colors(back, front);
    } else if constexpr (MODE == BLEND_SUBTRACT) {
        // max(b - f, 0) = 31 - min((31 - b) + f, 31)
        return T(COLOR_BITS ^ add_colors(T(back ^ COLOR_BITS), front));
    } else if constexpr (MODE == BLEND_ADD_QUARTER) {
        return add_colors(back, T((front >> 2) & 0x1CE7));
    } else {
        return front;
    }
}

// min(value, 31) for values up to 63.
inline uint16_t at_most_31(uint16_t value) {
    return value < 31 ? value : 31;
}
inline Pixels at_most_31(Pixels values) {
#ifdef __SSE2__
    return Pixels(_mm_min_epi16(__m128i(values), _mm_set1_epi16(31)));
#else
    Pixels overflow = values & 32;
    return (values | (overflow - (overflow >> 5))) & 31;
#endif
}

// One channel of a texel, brightened or darkened: 16 leaves it unchanged.
template <typename T>
inline T modulate_channel(T channel, T factor) {
    return at_most_31(T((channel * factor) >> 4));
}

template <typename T>
inline T modulate_color(T texel, T red, T green, T blue) {
    return T(modulate_channel(T(texel & 31), red) |
             (modulate_channel(T((texel >> 5) & 31), green) << 5) |
             (modulate_channel(T((texel >> 10) & 31), blue) << 10));
}
