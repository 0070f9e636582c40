#include <algorithm>

#include "gpu/renderer_table.h"
#include "gpu/soft_renderer.h"
#include "render/gl/gl_context.h"
#include "render/gl/gl_device.h"
#include "render/gl/gl_state.h"
#include "render/hooks.h"
#include "render/hw_operations.h"
#include "render/hw_wide.h"

namespace {

int requested_scale = 1;

void set_scale(int scale) {
    requested_scale = std::clamp(scale, 1, GL_LARGEST_SCALE);
    sw_renderer_set_scale(1);
}

int scale() {
    return gl_state.context ? gl_known_scale() : requested_scale;
}

void set_texture_filter(int mode) {
    GlDrawOptions options = gl_draw_options();
    options.filter =
        mode >= FILTER_NEAREST && mode <= FILTER_EDGES ? GlTextureFilter(mode) : FILTER_NEAREST;
    gl_set_draw_options(options);
    sw_set_texture_filter(options.filter != FILTER_NEAREST);
}

int texture_filter() {
    return gl_draw_options().filter;
}

const GpuBackendOps GL_BACKEND = [] {
    GpuBackendOps ops = hw_operations("opengl");
    ops.set_scale = set_scale;
    ops.scale = scale;
    ops.set_texture_filter = set_texture_filter;
    ops.texture_filter = texture_filter;
    ops.hd_texture_note = hw_note_texture;
    hw_add_wide_operations(ops);
    return ops;
}();

}  // namespace

const GpuBackendOps* gl_backend_get() {
    return &GL_BACKEND;
}

int gl_requested_scale() {
    return requested_scale;
}
