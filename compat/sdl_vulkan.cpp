#define VK_NO_PROTOTYPES
#include <vulkan/vulkan.h>

#include <SDL3/SDL_vulkan.h>

#include "sdl2.h"

namespace sdl2 {
#include <SDL2/SDL_vulkan.h>
}

bool SDL_Vulkan_LoadLibrary(const char* path) {
    return sdl2::SDL_Vulkan_LoadLibrary(path) == 0;
}

SDL_FunctionPointer SDL_Vulkan_GetVkGetInstanceProcAddr() {
    return reinterpret_cast<SDL_FunctionPointer>(sdl2::SDL_Vulkan_GetVkGetInstanceProcAddr());
}

char const* const* SDL_Vulkan_GetInstanceExtensions(Uint32* count) {
    static const char* names[16];
    unsigned found = 16;
    if (!sdl2::SDL_Vulkan_GetInstanceExtensions(nullptr, &found, names)) {
        return nullptr;
    }
    *count = found;
    return names;
}

bool SDL_Vulkan_CreateSurface(SDL_Window* window, VkInstance instance, const VkAllocationCallbacks*,
                              VkSurfaceKHR* surface) {
    return sdl2::SDL_Vulkan_CreateSurface(inner(window), instance, surface);
}
