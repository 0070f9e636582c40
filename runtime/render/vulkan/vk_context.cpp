#include "render/vulkan/vk_context.h"

// There is no Vulkan renderer yet.

bool vk_renderer_init_context(SDL_Window*) {
    return false;
}
void vk_renderer_shutdown() {}
void vk_renderer_set_present_mode(int) {}
void vk_renderer_set_display_aspect(int, int) {}
