// The programs that run on the graphics card, as the driver takes them. Private to render/vulkan.
#pragma once

#include "render/vulkan/vk_state.h"

extern const VulkanProgram COPY_FRAG, DRAW_FRAG, DRAW_VERT, MASK_FRAG, PACK_FRAG, PRESENT_FRAG,
    PRESENT_VERT, UNPACK_FRAG, WHOLE_VERT;
