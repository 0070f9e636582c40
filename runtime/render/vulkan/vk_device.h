// Vulkan as the device of the shared drawing code (render/hw_device.h). Private to render/vulkan;
// emulation thread only.
#pragma once

#include "render/hw_device.h"

extern const HwDevice VK_DEVICE;

// The images of VRAM and the programs that draw into them, at this scale. False after a message.
bool vk_make_device(int scale);
void vk_delete_device();  // after vk_finish()

void vk_set_texture_filter(bool on);
bool vk_texture_filter();

// Puts a part of the picture, which may wrap, into `vk_state.scratch` as one rectangle. False: the
// card has no room for it.
bool vk_gather_rect(int x, int y, int w, int h);
