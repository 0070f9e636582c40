#include "render/vulkan/vk_present.h"

#include <cstdio>

// There is no Vulkan renderer yet.
const Presenter VK_PRESENTER = NO_PRESENTER;

int vk_perf_json(char* text, int size, int) {
    return std::snprintf(text, size_t(size), "[]");
}
