// The Vulkan renderer's operation table for the GPU. Emulation thread only.
#pragma once

#include "gpu/renderer_table.h"
#include "support/c_linkage.h"

PSX_C_BEGIN

const GpuBackendOps* vk_backend_get(void);

PSX_C_END

int vk_requested_scale();  // 1 to 4; counts when the renderer starts
