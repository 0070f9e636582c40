#include "render/vulkan/vk_backend.h"

#include "gpu/renderer_table.h"
#include "gpu/soft_renderer.h"
#include "render/hooks.h"
#include "render/hw_operations.h"
#include "render/hw_wide.h"
#include "render/vulkan/vk_device.h"
#include "render/vulkan/vk_state.h"

namespace {

int requested_scale = 1;

void set_scale(int scale) {
    if (scale >= 1 && scale <= gr_largest_scale(RENDERER_VULKAN)) {
        requested_scale = scale;
    }
    sw_renderer_set_scale(1);
}

int scale() {
    return vk_state.device ? vk_state.scale : requested_scale;
}

void set_texture_filter(int mode) {
    vk_set_texture_filter(mode != 0);
    sw_set_texture_filter(mode != 0);
}

int texture_filter() {
    return vk_texture_filter();
}

const GpuBackendOps VK_BACKEND = [] {
    GpuBackendOps ops = hw_operations("vulkan");
    ops.set_scale = set_scale;
    ops.scale = scale;
    ops.set_texture_filter = set_texture_filter;
    ops.texture_filter = texture_filter;
    hw_add_wide_operations(ops);
    return ops;
}();

}  // namespace

const GpuBackendOps* vk_backend_get() {
    return &VK_BACKEND;
}

int vk_requested_scale() {
    return requested_scale;
}
