// The two loops that all voices go through, several frames at once where the processor can.
#pragma once

#include <cstdint>

#include "spu/spu_tables.h"

#ifdef __SSE2__
#include <emmintrin.h>
#endif

inline constexpr uint32_t FRAMES_AT_ONCE = 4;

// One frame of a voice: four neighbouring samples, and what each counts.
struct SoundPoint {
    const int16_t* samples;
    const int16_t* weights;
};

// Writes four frames of a voice at one level of its envelope. `next` gives a SoundPoint for each.
template <typename Next>
inline void interpolate_frames(int16_t* sound, int32_t level, Next next) {
#ifdef __SSE2__
    const auto products = [](SoundPoint point) {
        return _mm_madd_epi16(_mm_loadl_epi64(reinterpret_cast<const __m128i*>(point.samples)),
                              _mm_loadl_epi64(reinterpret_cast<const __m128i*>(point.weights)));
    };
    // Each holds two sums of two taps.
    const __m128i first = products(next()), second = products(next());
    const __m128i third = products(next()), fourth = products(next());
    const __m128 low = _mm_castsi128_ps(_mm_unpacklo_epi64(first, second));
    const __m128 high = _mm_castsi128_ps(_mm_unpacklo_epi64(third, fourth));
    const __m128i even = _mm_castps_si128(_mm_shuffle_ps(low, high, _MM_SHUFFLE(2, 0, 2, 0)));
    const __m128i odd = _mm_castps_si128(_mm_shuffle_ps(low, high, _MM_SHUFFLE(3, 1, 3, 1)));
    const __m128i source = _mm_srai_epi32(_mm_add_epi32(even, odd), 15);
    // The level stands in the lower half of each lane, so that the product has the source's sign.
    const __m128i scaled = _mm_srai_epi32(_mm_madd_epi16(source, _mm_set1_epi32(level)), 15);
    _mm_storel_epi64(reinterpret_cast<__m128i*>(sound), _mm_packs_epi32(scaled, scaled));
#else
    for (uint32_t i = 0; i < FRAMES_AT_ONCE; ++i) {
        const SoundPoint point = next();
        int32_t sum = 0;
        for (int tap = 0; tap < 4; ++tap) {
            sum += point.weights[tap] * point.samples[tap];
        }
        sound[i] = int16_t(((sum >> 15) * level) >> 15);
    }
#endif
}

// Adds sound at a volume (-0x8000 to 0x7FFF).
inline void add_sound(int32_t* sum, const int16_t* sound, uint32_t frames, int32_t volume) {
    uint32_t i = 0;
#ifdef __SSE2__
    for (; i + FRAMES_AT_ONCE <= frames; i += FRAMES_AT_ONCE) {
        const __m128i four = _mm_loadl_epi64(reinterpret_cast<const __m128i*>(sound + i));
        const __m128i lanes = _mm_unpacklo_epi16(four, _mm_setzero_si128());
        const __m128i scaled =
            _mm_srai_epi32(_mm_madd_epi16(lanes, _mm_set1_epi32(volume & 0xFFFF)), 15);
        __m128i* to = reinterpret_cast<__m128i*>(sum + i);
        _mm_storeu_si128(to, _mm_add_epi32(_mm_loadu_si128(to), scaled));
    }
#endif
    for (; i < frames; ++i) {
        sum[i] += (volume * sound[i]) >> 15;
    }
}
