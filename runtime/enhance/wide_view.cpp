// The native-wide surface: how much wider than the console's picture it is, which display buffer it
// stands for, and where the world lies in it.
#include <algorithm>
#include <cstdlib>

#include "core/memory/memory_bus.h"
#include "enhance/widescreen.h"
#include "enhance/widescreen_state.h"
#include "gpu/gpu_ports.h"
#include "gpu/gpu_registers.h"
#include "gpu/renderer_table.h"

namespace {

WidescreenState& s = widescreen;

void forget_view() {
    s.view = {};
    s.view_frame = FrameStreak::NEVER;
    gr_wide_set_view(0, 0, 0, 0);
}

int target_margin = 0;

void set_target(int key) {
    target_margin = ws_nw_configured_offset();
    gr_wide_set_target(key);
}

void disable_target() {
    target_margin = 0;
    gr_wide_disable_target();
}

bool draws_into_display() {
    GpuDisplayInfo display;
    gpu_get_display_info(&display);
    const uint32_t height = uint32_t(std::max(display.height, 0));
    return !display.blanked && !display.depth24 && display.width && height &&
           gpu.draw_area_right >= display.display_x &&
           gpu.draw_area_left < display.display_x + display.width &&
           gpu.draw_area_bottom >= display.display_y &&
           gpu.draw_area_top < display.display_y + height;
}

}  // namespace

uint32_t gpu_ws_display_width() {
    GpuDisplayInfo info;
    gpu_get_display_info(&info);
    return info.width ? uint32_t(info.width) : 320u;
}

int ws_nw_configured_offset() {
    if (s.mode != WIDESCREEN_NATIVE_WIDE || !s.is_wider()) {
        return 0;
    }
    const int64_t wide = 3 * s.aspect_width, narrow = 4 * s.aspect_height;
    return int(((wide - narrow) * gpu_ws_display_width() + narrow) / (2 * narrow));
}

int ws_native_wide_active() {
    return s.mode == WIDESCREEN_NATIVE_WIDE && !gpu_ws_present_native_43();
}

uint32_t ws_nw_extra() {
    return ws_native_wide_active() ? uint32_t(2 * ws_nw_configured_offset()) : 0;
}

uint32_t ws_nw_present_width() {
    return gpu_ws_display_width() + uint32_t(2 * ws_nw_configured_offset());
}

void ws_nw_sync_target() {
    if (!gr_wide_supported()) {
        return;
    }
    if (!ws_native_wide_active()) {
        gr_wide_set_view(0, 0, 0, 0);
        disable_target();
        return;
    }
    gr_wide_configure(int(ws_nw_present_width()), ws_nw_configured_offset());
    GpuDisplayInfo display;
    if (draws_into_display()) {
        set_target(int(gpu_get_display_info(&display)->display_x));
    } else if (gpu_is_display_buffer(int(gpu.draw_area_left))) {
        set_target(int(gpu.draw_area_left));
    } else {
        disable_target();
    }
}

int ws_draw_area_margin() {
    return target_margin;
}

int ws_draw_area_reach() {
    return target_margin ? target_margin + std::abs(ws_view_now().shift) : 0;
}

// ---- Where the world lies -----------------------------------------------------------------------

int ws_view_enabled() {
    constexpr uint32_t WIDEST = 384;
    return (s.manual_anchor || s.follows_camera()) && ws_native_wide_active() &&
           gpu_ws_display_width() <= WIDEST;
}

WideView ws_view_now() {
    const bool follows = s.manual_anchor || s.follows_camera();
    if (follows && FrameStreak::within(s.view_frame, 2) && ws_view_enabled()) {
        return s.view;
    }
    const int offset = ws_nw_configured_offset();
    return {offset, offset, 0, 0, 0};
}

void gpu_ws_set_view_anchor(uint32_t camera, uint32_t minimum, uint32_t maximum, uint32_t enable) {
    s.camera = camera;
    s.camera_minimum = minimum;
    s.camera_maximum = maximum;
    s.camera_enable = enable;
    s.manual_anchor = false;
    forget_view();
}

void gpu_ws_set_manual_view_anchor(int on, int pixels) {
    if (on) {
        const int offset = ws_nw_configured_offset(), shift = std::clamp(pixels, -offset, offset);
        s.manual_anchor = true;
        s.view = {offset + shift, offset - shift, shift, 0, 0};
        s.view_frame = s_frame_count;
        gr_wide_set_view(ws_view_enabled(), shift, 0, 0);
    } else if (s.manual_anchor) {
        s.manual_anchor = false;
        if (!s.camera) {
            forget_view();
        }
    }
}

void ws_view_sample() {
    if (s.manual_anchor || !ws_view_enabled()) {
        return;
    }
    const auto position = [](uint32_t address) { return int(int16_t(psx_read_half(address))); };
    const int at = position(s.camera), low = position(s.camera_minimum),
              high = position(s.camera_maximum), offset = ws_nw_configured_offset();
    s.view = {offset, offset, 0, 0, 0};
    if (psx_read_byte(s.camera_enable) && low <= at && at <= high && offset >= 1) {
        const int room_left = at - low, room_right = high - at;
        const int right = std::min(room_right, 2 * offset - std::min(room_left, offset));
        const int left = std::min(room_left, 2 * offset - right);
        const int slack = 2 * offset - left - right, pad = slack / 2;
        s.view = {left, right, left - offset + pad, pad, slack - pad};
    }
    s.view_frame = s_frame_count;
}

// ---- Split screens, which no session shows alone ------------------------------------------------

int ws_local_viewport_layout(int* base_x, int* width, int* present_width, int* extra) {
    for (int* value : {base_x, width, present_width, extra}) {
        if (value) {
            *value = 0;
        }
    }
    return 0;
}

int gpu_vertical_split_debug(int* active, int* left_age, int* right_age) {
    return ws_local_viewport_layout(active, left_age, right_age, nullptr);
}

int ws_disp_w() {
    return int(gpu_ws_display_width());
}
int ws_disp_x() {
    return 0;
}
void gpu_ws_set_netplay_local_viewport(int, int) {}
void gpu_ws_set_local_viewport_native_wide(int) {}
void gpu_ws_set_local_viewport_state_gate(uint32_t, const uint32_t*, int) {}
void gpu_ws_set_local_viewport_width_sites(const uint32_t*, int) {}
uint32_t gpu_ws_netplay_local_viewport_base_x() {
    return 0;
}
uint32_t gpu_ws_netplay_local_viewport_width() {
    return 0;
}
int gpu_last_frame_vertical_split_screen() {
    return 0;
}
