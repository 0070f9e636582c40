// The images that the window shows in turn. Private to render/vulkan; emulation thread only.
#pragma once

#include "render/vulkan/vk_state.h"

// Where the next picture is drawn: one of the window's images, cleared to black.
struct VulkanWindowImage {
    VulkanTarget target;
    VkSemaphore acquired, drawn;
    uint32_t index;
};

// Makes the images, in the window's present size. False after a message.
bool vk_make_window();
void vk_delete_window();  // after vk_finish()

// False when there is nothing to draw into now: the window is minimised, or just changing.
bool vk_acquire(VulkanWindowImage& image);

// Hands over what was recorded and shows the image. False: it was not shown.
bool vk_show(const VulkanWindowImage& image);

VkRenderPass vk_window_pass();
bool vk_window_wants_linear();  // colours, which it then makes brighter itself
