// What the Vulkan renderer was asked for before it starts. Emulation thread only.
#pragma once

int vk_requested_scale();  // 1 to 4
