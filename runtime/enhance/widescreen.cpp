#include "enhance/widescreen.h"

#include <initializer_list>

#include "gpu/gpu_ports.h"
#include "mods/mod_changes.h"

uint32_t gpu_ws_display_width() {
    GpuDisplayInfo info;
    gpu_get_display_info(&info);
    return info.width ? uint32_t(info.width) : 320u;
}

uint32_t ws_nw_present_width() {
    return gpu_ws_display_width();
}

int ws_disp_w() {
    return int(gpu_ws_display_width());
}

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

void gpu_ws_get_debug(GpuWidescreenDebug* debug) {
    *debug = {};
}

// The picture stays as wide as the console's.
// clang-format off

void gpu_ws_configure(int, int, uint32_t, int, int) {}
void gpu_ws_set_full_2d(int) {}
void gpu_ws_set_clear_reveal(int) {}
void gpu_ws_set_gte_game_mode(int) {}
void gpu_ws_set_precise_nclip(int) {}
void gpu_ws_set_auto_ui_squash(int) {}
void gpu_ws_set_auto_ui_in_place(int) {}
void gpu_ws_set_auto_ui_proportional(int) {}
void gpu_ws_set_local_view_only(int) {}
void gpu_ws_set_cull_guard_pixels(int) {}
void gpu_ws_set_activation_guard_pixels(int) {}
void gpu_ws_set_gameplay_state_gate(uint32_t, const uint32_t*, int) {}
void gpu_ws_set_native_scene_predicate(int (*predicate)()) {
    g_mod_changes.native_scene = predicate;
}
void psx_mod_set_world_scene_predicate(int (*predicate)()) {
    g_mod_changes.world_scene = predicate;
}
void psx_mod_set_retained_scene_predicate(int (*predicate)()) {
    g_mod_changes.retained_scene = predicate;
}
void gpu_ws_set_view_anchor(uint32_t, uint32_t, uint32_t, uint32_t) {}
void gpu_ws_set_manual_view_anchor(int, int) {}
void gpu_ws_set_adaptive_backdrop_preload(int on) {
    g_mod_changes.adaptive_backdrop_preload = on != 0;
}
void gpu_ws_set_margin_override(int) {}
void gpu_ws_set_nw_backdrop(int) {}
void gpu_ws_set_nw_flat_backdrop(int) {}
int gpu_ws_nw_flat_backdrop_enabled() { return 0; }
void gpu_ws_set_nw_phase_backdrop(int) {}
void gpu_ws_set_nw_textured_edges(int, int) {}
void gpu_ws_set_nw_hud_corners(int) {}
void gpu_ws_set_nw_hud_tag_rects(int) {}
void gpu_ws_set_nw_left_hud_packet_range(uint32_t, uint32_t) {}
void ws_nw_sync_target() {}
int psx_ws_x_margin() { return 0; }
int psx_ws_x_margin_320() { return 0; }
int psx_ws_activation_margin() { return 0; }
void gpu_ws_get_aspect(int* width, int* height) { *width = 4, *height = 3; }
int gpu_ws_present_native_43() { return 0; }
int gpu_ws_precise_nclip_enabled() { return 0; }
int gpu_ws_local_view_only() { return 0; }
int ws_native_wide_active() { return 0; }
int ws_nw_configured_offset() { return 0; }
uint32_t ws_nw_extra() { return 0; }
int ws_view_enabled() { return 0; }
int gpu_ws_background_requires_full_composite() { return 0; }
void gpu_ws_set_netplay_local_viewport(int, int) {}
void gpu_ws_set_local_viewport_native_wide(int) {}
void gpu_ws_set_local_viewport_state_gate(uint32_t, const uint32_t*, int) {}
void gpu_ws_set_local_viewport_width_sites(const uint32_t*, int) {}
int ws_disp_x() { return 0; }
uint32_t gpu_ws_netplay_local_viewport_base_x() { return 0; }
uint32_t gpu_ws_netplay_local_viewport_width() { return 0; }
int gpu_last_frame_vertical_split_screen() { return 0; }
void psx_ws_note_gte_project(int) {}
void gpu_ws_note_gte_sxy(int, int) {}
