// Shows the guest's display area through Vulkan. Emulation thread only.
#pragma once

#include "gpu/renderer.h"

extern const Presenter VK_PRESENTER;

// Writes what the newest `max` presents have cost (VulkanWorkCounts) as a JSON list, and returns
// its length.
int vk_perf_json(char* text, int size, int max);

// Called when the renderer starts. On failure, prints a message and returns false.
bool vk_start_presents();
void vk_end_presents();  // after vk_finish()
