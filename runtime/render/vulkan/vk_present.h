// Shows the guest's display area through Vulkan. Rectangles are VRAM pixels; `linear` scales
// smoothly, `force_4_3` ignores the display aspect. Emulation thread only.
#pragma once

#include <cstdint>

#include "support/c_linkage.h"

PSX_C_BEGIN

bool vk_renderer_present_vram(int x, int y, int width, int height, int linear, int force_4_3);
bool vk_renderer_present_wide(int x, int y, int height, int linear);  // false: no wide picture

// A picture made by the CPU, 0xAARRGGBB.
void vk_renderer_present_cpu(const uint32_t* pixels, int width, int height, int linear,
                             int force_4_3);
void vk_renderer_present_blank(void);

void vk_renderer_sync_cpu(void);  // the copy of VRAM in RAM is whole after this
void vk_renderer_restage_vram_after_savestate(void);

// How long the newest `max` presents took, as a JSON list; returns its length.
int vk_perf_json(char* text, int size, int max);

PSX_C_END
