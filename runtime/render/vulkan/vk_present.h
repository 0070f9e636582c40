// Shows the guest's display area through Vulkan. Emulation thread only.
#pragma once

#include "gpu/renderer.h"

extern const Presenter VK_PRESENTER;

// How long the newest `max` presents took, as a JSON list; returns its length.
int vk_perf_json(char* text, int size, int max);

// With the renderer. False after a message.
bool vk_start_presents();
void vk_end_presents();  // after vk_finish()
