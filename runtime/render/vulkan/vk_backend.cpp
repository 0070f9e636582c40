#include "render/vulkan/vk_backend.h"

const GpuBackendOps* vk_backend_get() {
    return nullptr;
}
