#include "render/vulkan/vk_backend.h"

#include <SDL3/SDL.h>

#include "gpu/renderer_table.h"
#include "gpu/soft_renderer.h"
#include "render/hw_operations.h"
#include "render/hw_wide.h"
#include "render/vulkan/vk_context.h"
#include "render/vulkan/vk_device.h"
#include "render/vulkan/vk_present.h"
#include "render/vulkan/vk_state.h"
#include "settings/settings.h"

namespace {

constexpr int LARGEST_SCALE = 4;

int requested_scale = 1;

void set_scale(int scale) {
    if (scale >= 1 && scale <= LARGEST_SCALE) {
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
    GpuBackendOps ops = hw_operations();
    ops.set_scale = set_scale;
    ops.scale = scale;
    ops.set_texture_filter = set_texture_filter;
    ops.texture_filter = texture_filter;
    hw_add_wide_operations(ops);
    return ops;
}();

}  // namespace

int vk_requested_scale() {
    return requested_scale;
}

constinit const Renderer VULKAN_RENDERER = {
    .name = "vulkan",
    .label = "Vulkan",
    .largest_scale = LARGEST_SCALE,
    .has_effects = false,
    .operations = &VK_BACKEND,
    .presenter = &VK_PRESENTER,
    .window_flags = SDL_WINDOW_VULKAN,
    .prepare_window = nullptr,
    .follow_settings =
        [] {
            const TessaruneV4::AspectRatio& aspect = g_settings.video.aspect_ratio;
            vk_renderer_set_display_aspect(aspect.width, aspect.height);
        },
    .open = vk_renderer_init_context,
    .draw_beside_software = nullptr,
    .change_scale = nullptr,
    .scale_may_change = nullptr,
    .fit_wide_aspect = nullptr,
};
