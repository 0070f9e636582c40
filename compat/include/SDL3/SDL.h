// The part of SDL3's interface that this program calls, for systems that have only SDL2. Same names,
// same meanings; the functions stand in compat/*.cpp.
#pragma once

#include <cstdint>

typedef uint8_t Uint8;
typedef uint16_t Uint16;
typedef uint32_t Uint32;
typedef uint64_t Uint64;
typedef int32_t Sint32;

Uint64 SDL_GetTicksNS();
