#include "render/gl/gl_settings.h"

// There is no OpenGL renderer yet to set anything in.

void gl_renderer_set_accurate_blending(int) {}
void gl_renderer_set_dithering(int) {}
void gl_renderer_set_texture_lod(int, int) {}
void gl_renderer_set_texture_window_batching(int) {}
void gl_renderer_set_wide_fast(int) {}

void gl_renderer_set_pgxp_depth(int) {}
void gl_renderer_set_pgxp_depth_threshold(float) {}
void gl_renderer_set_pgxp_color_perspective(int) {}
void gl_renderer_set_pgxp_seam(int) {}

void gl_renderer_set_display_aspect(int, int) {}
void gl_renderer_set_scanlines(int, float) {}
void gl_renderer_set_post_aa(int) {}
void gl_renderer_set_fmv_filter(int) {}
void gl_renderer_set_fmv_chroma_smoothing(int) {}
void gl_renderer_note_present_depth24(int) {}
bool gl_renderer_fit_wide_aspect(int, int*, int*) {
    return false;
}

int gl_renderer_texture_banks_supported() {
    return 0;
}
int gl_renderer_select_texture_bank(uint32_t bank) {
    return bank == 0;
}
int gl_renderer_select_texture_bank_live_clut(uint32_t bank) {
    return bank == 0;
}
void gl_renderer_forget_texture_bank_range(uint32_t, uint32_t) {}
