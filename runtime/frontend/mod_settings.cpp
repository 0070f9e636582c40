#include "frontend/mod_settings.h"

#include "state/rewind.h"
#include "state/save_slots.h"

PsxModOverrides g_psx_mod_overrides = {{-1, -1}, -1, -1, -1, -1, -1};

void psx_mod_overrides_reset() {
    g_psx_mod_overrides = {{-1, -1}, -1, -1, -1, -1, -1};
}

// Mods cannot change anything here yet: what they ask for is refused.

void psx_mod_set_texture_filter(uint32_t) {}
int psx_mod_set_fixed_display_aspect(uint32_t, uint32_t) {
    return 0;
}
int psx_mod_set_adaptive_display_aspect(uint32_t, uint32_t) {
    return 0;
}
int psx_mod_set_widescreen_hud_size(uint32_t) {
    return 0;
}
int psx_mod_set_bezel_artwork(const char*) {
    return 0;
}

int psx_mod_set_native_vblank_rate(uint32_t) {
    return 0;
}
int psx_mod_set_frame_interpolation(uint32_t) {
    return 0;
}
int psx_mod_set_frame_interpolation_blend(uint32_t) {
    return 0;
}
int psx_mod_set_frame_interpolation_source(uint32_t) {
    return 0;
}

int psx_mod_set_load_acceleration(uint32_t, uint32_t) {
    return 0;
}
int psx_mod_set_disc_speed(uint32_t, uint32_t) {
    return 0;
}
int psx_mod_set_auto_skip_fmv(int) {
    return 0;
}

int psx_mod_allow_direct_shortcut(uint32_t) {
    return 0;
}
int psx_mod_set_host_rumble(uint32_t, int, uint32_t) {
    return 0;
}
int psx_mod_set_controller_mode_override(uint32_t, uint32_t) {
    return 0;
}
int psx_mod_set_controller_presentation_policy(uint32_t, PsxModControllerPolicy, uint32_t, int) {
    return 0;
}

int psx_mod_set_rewind_blocked(int blocked) {
    psx_rewind_set_title_blocked(blocked != 0);
    return 1;
}
int psx_mod_set_savestate_blocked(int blocked) {
    savestate_set_title_blocked(blocked != 0);
    return 1;
}
