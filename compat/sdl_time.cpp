#include <SDL3/SDL.h>

#include <chrono>

Uint64 SDL_GetTicksNS() {
    static const auto start = std::chrono::steady_clock::now();
    return Uint64(std::chrono::nanoseconds(std::chrono::steady_clock::now() - start).count());
}
