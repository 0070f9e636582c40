#include "render/vulkan/vk_present.h"

#include <cstdio>

// There is no Vulkan renderer yet.

bool vk_renderer_present_vram(int, int, int, int, int, int) {
    return false;
}
bool vk_renderer_present_wide(int, int, int, int) {
    return false;
}
void vk_renderer_present_cpu(const uint32_t*, int, int, int, int) {}
void vk_renderer_present_blank() {}
void vk_renderer_sync_cpu() {}
void vk_renderer_restage_vram_after_savestate() {}

int vk_perf_json(char* text, int size, int) {
    return std::snprintf(text, size_t(size), "[]");
}
