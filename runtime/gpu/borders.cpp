// First answers of the GPU, replaced module by module.
#include "gpu/gpu_ports.h"
#include "gpu/gpu_snapshot.h"
#include "gpu/renderer_table.h"
#include "gpu/scanout.h"
#include "gpu/soft_renderer.h"
#include "gpu/ui_prepass.h"
#include "gpu/vblank.h"
#include "gpu/vram_dirty.h"

extern "C" {
void gpu_init() {}
void gpu_set_power_on_video_mode(int) {}
void gpu_reset_state(int) {}
uint32_t gpu_read_gpustat() {
    return {};
}
uint32_t gpu_read_gpuread() {
    return {};
}
void gpu_write_gp0(uint32_t) {}
void gpu_write_gp1(uint32_t) {}
void gpu_set_gp0_source(uint32_t) {}
int gpu_gp0_command_word_count(uint32_t) {
    return {};
}
GpuDisplayInfo* gpu_get_display_info(GpuDisplayInfo*) {
    return {};
}
int gpu_display_is_depth24() {
    return {};
}
void gpu_get_crtc_debug(int*, int*, int*, int*, int*, int*) {}
void gpu_get_draw_area(int[6]) {}
uint16_t* gpu_get_vram() {
    return {};
}
uint16_t* gpu_get_vram_ptr() {
    return {};
}
size_t gpu_get_vram_bytes() {
    return {};
}
uint16_t gpu_vram_peek(uint32_t, uint32_t) {
    return {};
}
int gpu_cosim_dump(char*, int) {
    return {};
}
uint64_t g_pollhack_vblank_count;
uint32_t gpu_snapshot_bytes() {
    return {};
}
int gpu_snapshot_write(void*) {
    return {};
}
int gpu_snapshot_validate(const void*, uint32_t) {
    return {};
}
int gpu_snapshot_read(const void*, uint32_t) {
    return {};
}
uint32_t gpu_cosim_snapshot_bytes() {
    return {};
}
int gpu_cosim_snapshot_write(void*) {
    return {};
}
int gpu_pass_checkpoint_save() {
    return {};
}
void gpu_pass_checkpoint_restore() {}
uint64_t gpu_pass_state_hash() {
    return {};
}
const GpuBackendOps SW_BACKEND = {};
void gr_set_backend(int) {}
int gr_backend() {
    return {};
}
void gr_refresh_backend() {}
int gr_wide_supported() {
    return {};
}
int psx_mod_texture_banks_supported() {
    return {};
}
void gr_init(uint16_t*) {}
void gr_set_scale(int) {}
int gr_scale() {
    return {};
}
void gr_set_texture_filter(int) {}
int gr_texture_filter() {
    return {};
}
void gr_set_semi_transparency(int, int) {}
void gr_set_mask_bits(int, int) {}
void gr_set_texture_window(uint32_t) {}
void gr_set_color_modulation(int, int, int, int) {}
void gr_set_precise_triangle(int, int32_t, int32_t, int32_t, int32_t, int32_t, int32_t) {}
void gr_set_perspective_triangle(int, float, float, float) {}
void gr_set_depth_triangle(int, float, float, float) {}
void gr_set_dither(int) {}
void gr_fill_rect(int, int, int, int, uint16_t) {}
void gr_copy_rect(int, int, int, int, int, int) {}
void gr_draw_flat_triangle(int, int, int, int, int, int, uint16_t) {}
void gr_draw_gouraud_triangle(int, int, uint16_t, int, int, uint16_t, int, int, uint16_t) {}
void gr_draw_textured_triangle(int, int, int, int, int, int, int, int, int, int, int, int, uint16_t,
                               uint16_t, uint16_t) {}
void gr_draw_shaded_textured_triangle(int, int, int, int, uint32_t, int, int, int, int, uint32_t,
                                      int, int, int, int, uint32_t, uint16_t, uint16_t, uint16_t) {}
void gr_draw_flat_rect(int, int, int, int, uint16_t) {}
void gr_draw_textured_rect(int, int, int, int, int, int, uint16_t, uint16_t, uint16_t) {}
void gr_draw_textured_rect_scaled(int, int, int, int, int, int, int, int, uint16_t, uint16_t,
                                  uint16_t) {}
void gr_draw_line(int, int, int, int, uint16_t) {}
void gr_draw_shaded_line(int, int, uint16_t, int, int, uint16_t) {}
void gr_render_display(uint32_t*, int, int, int, int, int) {}
void gr_render_display_hires(uint32_t*, int, int, int, int, int) {}
void gr_vram_write(int, int, uint16_t) {}
uint16_t gr_vram_read(int, int) {
    return {};
}
void gr_vram_transfer_in(int, int, int, int, const uint16_t*) {}
void gr_vram_transfer_out(int, int, int, int, uint16_t*) {}
void gr_vram_upload_begin(int, int, int, int) {}
void gr_vram_upload_commit(int, int, int, int, const uint16_t*) {}
void gr_vram_upload_set_open(int) {}
void gr_set_draw_area(int, int, int, int) {}
void gr_get_draw_area(int*, int*, int*, int*) {}
void gr_set_draw_offset(int, int) {}
void gr_wide_configure(int, int) {}
void gr_wide_set_view(int, int, int, int) {}
void gr_wide_set_target(int) {}
void gr_wide_disable_target() {}
void gr_wide_clear(int, int, int, uint16_t) {}
void gr_wide_clear_margins(int, int, int, uint16_t, int) {}
int gr_render_wide_display(uint32_t*, int, int, int, int) {
    return {};
}
int gr_wide_dump_full(uint32_t*, int, int*, int*, int) {
    return {};
}
void gr_wide_feedback_rect(int, int, int, int, int, int, int, int, int, int, int, int) {}
void gpu_set_screen_kind(int) {}
void gpu_display_pixel_rgb_in(const uint16_t*, const GpuDisplayInfo*, int, int, uint8_t*, uint8_t*,
                              uint8_t*) {}
void gpu_display_pixel_rgb(const GpuDisplayInfo*, int, int, uint8_t*, uint8_t*, uint8_t*) {}
uint32_t gpu_display_pixel_argb(const GpuDisplayInfo*, int, int) {
    return {};
}
int gpu_depth24_stage_scanout(const GpuDisplayInfo*, uint32_t*, int, int) {
    return {};
}
void gpu_depth24_present_row(const GpuDisplayInfo*, int, uint32_t*, int) {}
int gpu_depth24_rgb_limit(int, int) {
    return {};
}
void gpu_depth24_upload_span_reset() {}
int gpu_depth24_present_hold_tick() {
    return {};
}
void gpu_depth24_on_savestate_loaded() {}
void gpu_ws_prepass_linked_list(uint32_t) {}
void gpu_ws_validate_linked_list_header(uint32_t, uint32_t) {}
void gpu_ws_validate_linked_list_node(uint32_t, uint32_t) {}
void gpu_set_vblank_callback(void (*)(void)) {}
void gpu_vblank_tick() {}
void gpu_vblank_flush_present() {}
void gpu_vblank_clear_deferred_present() {}
void gpu_vblank_arm_deferred_present() {}
int gpu_vblank_present_pending() {
    return {};
}
void gpu_vblank_release_present_flush_guard() {}
int32_t g_doff_min_this, g_doff_max_this, g_doff_cnt_this;
int32_t g_doff_min_last, g_doff_max_last, g_doff_cnt_last;
uint8_t g_psx_vram_dirty_tracking;
void gpu_vram_dirty_set_tracking(int) {}
int gpu_vram_dirty_tracking() {
    return {};
}
void gpu_vram_dirty_mark_row_impl(int) {}
void gpu_vram_dirty_mark_rows(int, int) {}
void gpu_vram_dirty_mark_rect(int, int, int, int) {}
void gpu_vram_dirty_mark_all() {}
void gpu_vram_dirty_clear() {}
int gpu_vram_dirty_any() {
    return {};
}
int gpu_vram_dirty_row_count() {
    return {};
}
const uint64_t* gpu_vram_dirty_mask() {
    return {};
}
int gpu_vram_dirty_verify_enabled() {
    return {};
}
}
