#include "render/vulkan/vk_functions.h"

VulkanFunctions vk;

#define VK_LOAD(name)                                                 \
    vk.name = reinterpret_cast<PFN_vk##name>(get(owner, "vk" #name)); \
    missing = vk.name ? missing : "vk" #name;

const char* vk_load_global_functions(PFN_vkGetInstanceProcAddr get) {
    const char* missing = nullptr;
    const VkInstance owner = nullptr;
    VK_GLOBAL_FUNCTIONS(VK_LOAD)
    return missing;
}

const char* vk_load_instance_functions(PFN_vkGetInstanceProcAddr get, VkInstance owner) {
    const char* missing = nullptr;
    VK_INSTANCE_FUNCTIONS(VK_LOAD)
    return missing;
}

const char* vk_load_device_functions(VkDevice owner) {
    const char* missing = nullptr;
    const PFN_vkGetDeviceProcAddr get = vk.GetDeviceProcAddr;
    VK_DEVICE_FUNCTIONS(VK_LOAD)
    return missing;
}
