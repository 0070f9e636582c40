#include "gpu/projection_switches.h"
#include "mods/mod_changes.h"

// All of it is off until precise geometry is built.

void psx_mod_set_render_projective(int) {}
int gpu_render_projective_begin() {
    return 1;
}
void gpu_render_projective_end() {}
int gpu_render_projective_enabled() {
    return 0;
}

void psx_mod_set_native_wide_projection_correction(int on) {
    g_mod_changes.native_wide_projection_correction = on != 0;
}
int gpu_ws_native_wide_projection_correction(uint64_t* recovered) {
    if (recovered) {
        *recovered = 0;
    }
    return 0;
}

void gpu_texture_correction_set(int) {}
int gpu_texture_correction_enabled() {
    return 0;
}
