// Vulkan's entry points, all fetched by name through SDL's loader; nothing is linked. Private to
// render/vulkan.
#pragma once

#define VK_NO_PROTOTYPES
#include <vulkan/vulkan.h>

#define VK_GLOBAL_FUNCTIONS(X) X(CreateInstance)

#define VK_INSTANCE_FUNCTIONS(X)               \
    X(CreateDevice)                            \
    X(DestroyInstance)                         \
    X(DestroySurfaceKHR)                       \
    X(EnumeratePhysicalDevices)                \
    X(GetDeviceProcAddr)                       \
    X(GetPhysicalDeviceFeatures)               \
    X(GetPhysicalDeviceFormatProperties)       \
    X(GetPhysicalDeviceMemoryProperties)       \
    X(GetPhysicalDeviceProperties)             \
    X(GetPhysicalDeviceQueueFamilyProperties)  \
    X(GetPhysicalDeviceSurfaceCapabilitiesKHR) \
    X(GetPhysicalDeviceSurfaceFormatsKHR)      \
    X(GetPhysicalDeviceSurfacePresentModesKHR) \
    X(GetPhysicalDeviceSurfaceSupportKHR)

#define VK_DEVICE_FUNCTIONS(X)     \
    X(AcquireNextImageKHR)         \
    X(AllocateCommandBuffers)      \
    X(AllocateDescriptorSets)      \
    X(AllocateMemory)              \
    X(BeginCommandBuffer)          \
    X(BindBufferMemory)            \
    X(BindImageMemory)             \
    X(CmdBeginRenderPass)          \
    X(CmdBindDescriptorSets)       \
    X(CmdBindPipeline)             \
    X(CmdBindVertexBuffers)        \
    X(CmdClearAttachments)         \
    X(CmdClearColorImage)          \
    X(CmdClearDepthStencilImage)   \
    X(CmdCopyBufferToImage)        \
    X(CmdCopyImage)                \
    X(CmdCopyImageToBuffer)        \
    X(CmdDraw)                     \
    X(CmdEndRenderPass)            \
    X(CmdPipelineBarrier)          \
    X(CmdPushConstants)            \
    X(CmdSetScissor)               \
    X(CmdSetViewport)              \
    X(CreateBuffer)                \
    X(CreateCommandPool)           \
    X(CreateDescriptorPool)        \
    X(CreateDescriptorSetLayout)   \
    X(CreateFence)                 \
    X(CreateFramebuffer)           \
    X(CreateGraphicsPipelines)     \
    X(CreateImage)                 \
    X(CreateImageView)             \
    X(CreatePipelineLayout)        \
    X(CreateRenderPass)            \
    X(CreateSampler)               \
    X(CreateSemaphore)             \
    X(CreateShaderModule)          \
    X(CreateSwapchainKHR)          \
    X(DestroyBuffer)               \
    X(DestroyCommandPool)          \
    X(DestroyDescriptorPool)       \
    X(DestroyDescriptorSetLayout)  \
    X(DestroyDevice)               \
    X(DestroyFence)                \
    X(DestroyFramebuffer)          \
    X(DestroyImage)                \
    X(DestroyImageView)            \
    X(DestroyPipeline)             \
    X(DestroyPipelineLayout)       \
    X(DestroyRenderPass)           \
    X(DestroySampler)              \
    X(DestroySemaphore)            \
    X(DestroyShaderModule)         \
    X(DestroySwapchainKHR)         \
    X(DeviceWaitIdle)              \
    X(EndCommandBuffer)            \
    X(FreeDescriptorSets)          \
    X(FreeMemory)                  \
    X(GetBufferMemoryRequirements) \
    X(GetDeviceQueue)              \
    X(GetImageMemoryRequirements)  \
    X(GetSwapchainImagesKHR)       \
    X(MapMemory)                   \
    X(QueuePresentKHR)             \
    X(QueueSubmit)                 \
    X(ResetCommandBuffer)          \
    X(ResetFences)                 \
    X(UpdateDescriptorSets)        \
    X(WaitForFences)

struct VulkanFunctions {
#define VK_DECLARE(name) PFN_vk##name name;
    VK_GLOBAL_FUNCTIONS(VK_DECLARE)
    VK_INSTANCE_FUNCTIONS(VK_DECLARE)
    VK_DEVICE_FUNCTIONS(VK_DECLARE)
#undef VK_DECLARE
};

extern VulkanFunctions vk;
