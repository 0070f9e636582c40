#include "debug/capture_mark.h"

#include <algorithm>
#include <vector>

#include "core/time/frame_count.h"
#include "debug/display_ring.h"
#include "debug/event_ring.h"
#include "debug/present_images.h"
#include "enhance/widescreen.h"
#include "gpu/gpu_history.h"
#include "gpu/gpu_ports.h"
#include "gpu/renderer_table.h"
#include "support/c_results.h"
#include "support/png.h"

CaptureMark g_capture_mark;

namespace {

void freeze_rings(bool frozen) {
    g_capture_mark.frozen = frozen;
    gpu_gp0_ring_set_frozen(frozen);
    present_image_ring_set_frozen(frozen);
    gpu_timeline_set_frozen(frozen);
    display_ring_freeze(frozen);
}

}  // namespace

void debug_server_capture_mark() {
    CaptureMark& mark = g_capture_mark;
    if (mark.frozen) {
        return;
    }
    mark.frame = s_frame_count;
    mark.count++;
    mark.path = "capture_mark_" + std::to_string(mark.frame) + "_wide.png";
    mark.written = !write_wide_png(mark.path, nullptr, nullptr);
    freeze_rings(true);
}

void release_capture_mark() {
    freeze_rings(false);
}

const char* write_wide_png(const std::string& path, int* width, int* height) {
    fetch_vram();
    if (!gr_wide_supported()) {
        return "active backend has no wide compositor";
    }
    const uint32_t extra = ws_nw_extra();
    if (extra == 0) {
        return "native-wide not engaged (extra=0; need a wide game frame)";
    }
    GpuDisplayInfo display;
    gpu_get_display_info(&display);
    if (display.blanked || display.width == 0 || display.height <= 0) {
        return "display disabled";
    }
    const int scale = std::max(gr_scale(), 1);
    const uint32_t local_width = gpu_ws_netplay_local_viewport_width();
    const uint32_t columns = local_width ? local_width : display.width + extra;
    const uint32_t key = local_width ? gpu_ws_netplay_local_viewport_base_x() : display.display_x;
    const int w = scale * int(columns), h = scale * display.height;
    std::vector<uint32_t> pixels(size_t(w) * size_t(h));
    if (gr_render_wide_display(pixels.data(), w * 4, int(key), int(display.display_y),
                               display.height) <= 0) {
        return "no wide surface for displayed buffer";
    }
    if (!write_png_argb(path, pixels.data(), uint32_t(w), uint32_t(h))) {
        return "cannot open file";
    }
    set_result(width, w);
    set_result(height, h);
    return nullptr;
}
