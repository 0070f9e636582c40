#include "mods/mod_changes.h"

#include "core/code/mod_code_sites.h"
#include "core/memory/memory_bus.h"
#include "core/time/cycle_scale.h"
#include "enhance/render_passes.h"
#include "enhance/wide_tags.h"
#include "enhance/widescreen.h"
#include "enhance/widescreen_sites.h"
#include "gpu/projection_switches.h"
#include "input/mod_pads.h"
#include "input/mouse_policy.h"
#include "support/assertions.h"

ModChanges g_mod_changes;

void mod_changes_reset() {
    ASSERT_DOOR(on_emulation_thread());
    g_mod_changes = {};
    g_settings_sources.mods = {};
    settings_compute();
    psx_mod_set_gte_sxy_tracking(0);
    psx_mod_set_native_wide_projection_correction(0);
    gpu_ws_set_view_anchor(0, 0, 0, 0);
    psx_mod_set_native_wide_nclip_zero_sites(nullptr, nullptr, 0);
    psx_mod_set_native_wide_nclip_sites(nullptr, nullptr, 0);
    psx_mod_set_texture_bank_batching(0);
    psx_mod_set_draw_distance_clamp(0);
    psx_mod_set_guest_cycle_scale_gate(0);
    psx_mod_set_main_ram_8mb(0);
    render_pass_reset_session();
    mod_controller_source_reset();
    mod_pad_transform_reset();
    psx_local_mouse_clear();
}
